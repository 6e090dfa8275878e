#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// A static object that names a word, such as a text command, after which a line holds a password.
class SecretAfter {
public:
    explicit SecretAfter(IString word);
    ~SecretAfter();
    SecretAfter(const SecretAfter&) = delete;
    SecretAfter& operator=(const SecretAfter&) = delete;

private:
    const IString word_;
};

/// A text-command line as it may be shown, kept or passed on.
IString withoutSecrets(std::wstring_view line);

}  // namespace Ks
