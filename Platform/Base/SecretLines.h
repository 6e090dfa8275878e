#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Declares a word, such as the name of a text command, that is followed by a password in a line.
class SecretAfter {
public:
    explicit SecretAfter(IString word);
    ~SecretAfter();
    SecretAfter(const SecretAfter&) = delete;
    SecretAfter& operator=(const SecretAfter&) = delete;

private:
    const IString word_;
};

/// Returns the line with asterisks in place of everything after such a word, and of what a test types into a
/// page's field for a password, so that it can be shown, stored or passed on.
IString withoutSecrets(std::wstring_view line);

}  // namespace Ks
