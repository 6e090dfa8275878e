#include "Platform/Base/SecretLines.h"

#include <QtCore/QRegularExpression>

namespace Ks {

namespace {

/// The words that a password follows in a line. The list changes only while modules are loaded or unloaded.
std::vector<IString>& words() {
    static auto* list = new std::vector<IString>;
    return *list;
}

}  // namespace

SecretAfter::SecretAfter(IString word) : word_(std::move(word)) {
    words().push_back(word_);
}

SecretAfter::~SecretAfter() {
    std::erase(words(), word_);
}

IString withoutSecrets(std::wstring_view line) {
    const auto same = [](wchar_t a, wchar_t b) { return Strings::equalIgnoringCase({&a, 1}, {&b, 1}); };
    for (const IString& word : words()) {
        const auto found = std::ranges::search(line, word, same);
        if (!found.empty() && found.end() != line.end())
            return IString(line.begin(), found.end()) + L" *****";
    }
    // A step of a page's test that types into a field for a password. The rest of the line is needed.
    static const QRegularExpression typed(
        R"(\bI type\b.*(?=\s+into\s[^;]*password))",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    return toQString(line).replace(typed, "I type *****").toStdWString();
}

}  // namespace Ks
