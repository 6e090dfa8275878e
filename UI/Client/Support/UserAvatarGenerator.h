#pragma once

#include "Platform/Data/Session/Collaboration.h"

namespace Ku {

/// The place where avatars are shown.
enum class GeneratorType { dataPanel = 1, activeTab = 2, inactiveTab = 4 };

/// Draws pictures for people: their initials on a disc. The colour of a person is always the same.
class UserAvatarGenerator {
public:
    using Person = std::pair<std::shared_ptr<Ks::CloudBrowser::User>, Ks::CollaboratorState>;

    void setGenerator(GeneratorType type) { type_ = type; }
    /// Makes a picture for each person: a file for tabs, or a data address for pages. A person who has
    /// reserved the design gets a ring, and a second, pale picture, which pages show while the reservation is
    /// being released. An inactive tab has room for one picture, which shows the number if there are several
    /// people.
    std::vector<Ks::HString> generateAvatars(const std::vector<Person>& people) const;
    std::vector<Ks::HString> generateAvatars(
        const std::vector<std::shared_ptr<Ks::CloudBrowser::User>>& users) const;

private:
    GeneratorType type_ = GeneratorType::activeTab;
};

}  // namespace Ku
