#pragma once

#include "Platform/Data/Session/Collaboration.h"

namespace Ku {

/// Where avatars are shown.
enum class GeneratorType { dataPanel = 1, activeTab = 2, inactiveTab = 4 };

/// Draws the pictures that stand for people: their initials on a disc, whose colour is the same for a person
/// everywhere.
class UserAvatarGenerator {
public:
    using Person = std::pair<std::shared_ptr<Ks::CloudBrowser::User>, Ks::CollaboratorState>;

    void setGenerator(GeneratorType type) { type_ = type; }
    /// A picture for each person who is known: a file for tabs, a data address for pages. Whoever holds a
    /// reservation gets a ring, and a second, pale picture for the time of its release. An inactive tab has
    /// room for one picture: for several people it shows their number.
    std::vector<Ks::HString> generateAvatars(const std::vector<Person>& people) const;
    std::vector<Ks::HString> generateAvatars(
        const std::vector<std::shared_ptr<Ks::CloudBrowser::User>>& users) const;

private:
    GeneratorType type_ = GeneratorType::activeTab;
};

}  // namespace Ku
