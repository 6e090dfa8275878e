#pragma once

#include "Tests/Support/TestSupport.h"

#include <random>

#include <QtCore/QtGlobal>

namespace Tests {

/// How many damaged files of each kind a test tries. The target `damagetest` sets a larger number.
inline int damageRounds(int usual) {
    return qEnvironmentVariableIsSet("VELTRA_DAMAGE") ? qEnvironmentVariableIntValue("VELTRA_DAMAGE") : usual;
}

/// Returns the content with one to three faults, like those made by disks, transfers and other programs. The
/// same seed gives the same faults.
inline std::string damaged(std::string content, unsigned seed, bool onlyNumbers = false) {
    static const std::string numbers[] = {"1e25", "1e14", "1e8", "-1e38",      "1e-40",
                                          "nan",  "0",    "-1",  "4294967296", "9223372036854775807"};
    constexpr const char* digits = "0123456789";
    std::mt19937 random(seed);
    for (unsigned faults = 1 + random() % 3; faults > 0 && !content.empty(); --faults) {
        const std::size_t at = random() % content.size(), length = 1 + random() % 40;
        const std::size_t digit = std::min(content.find_first_of(digits, at), content.size() - 1);
        switch (onlyNumbers ? 4 : random() % 10) {
            case 0:
                content.resize(at);
                break;
            case 1:
                content.erase(at, length);
                break;
            case 2:
                content.insert(at, content.substr(random() % content.size(), length));
                break;
            case 3:
                std::fill_n(content.begin() + at, std::min(length, content.size() - at), '\0');
                break;
            case 4:
            case 5:
                content.replace(digit, content.find_first_not_of("0123456789.", digit) - digit,
                                numbers[random() % std::size(numbers)]);
                break;
            case 6:
            case 7:
                content[digit] = digits[random() % 10];
                break;
            default:
                content[at] ^= char(1 << random() % 8);
        }
    }
    return content;
}

}  // namespace Tests
