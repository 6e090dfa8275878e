#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Declares a word, such as the name of a text command, after which a line holds a password.
class SecretAfter {
public:
    explicit SecretAfter(IString word);
    ~SecretAfter();
    SecretAfter(const SecretAfter&) = delete;
    SecretAfter& operator=(const SecretAfter&) = delete;

private:
    const IString word_;
};

/// The line with its passwords replaced, to be shown, stored or passed on.
IString withoutSecrets(std::wstring_view line);

}  // namespace Ks
