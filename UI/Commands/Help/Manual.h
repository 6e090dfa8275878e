#pragma once

#include <QtCore/QStringList>
#include <QtCore/QUrl>

#include <filesystem>
#include <memory>
#include <vector>

namespace Ks::Store {
class Database;
}

namespace Ku::Commands {

/// The help pages that come with the program: a Markdown file for each topic in Resources/Manual, and the
/// reference of text commands and Python modules, which is made from their own help texts. Pages for
/// developers lie in the folder Developers.
class Manual {
public:
    /// Addresses of this host are pages of the manual.
    static constexpr char host[] = "help.veltra.local";

    struct Topic {
        QString id, title;
        /// Markdown.
        QString text;
        /// Further names by which addresses ask for it: help ids, command ids, paths of web sites.
        QStringList aliases;
        /// What people call the thing, where the text uses other words.
        QString words;
        bool isForDevelopers = false;
    };

    Manual();
    ~Manual();

    /// Where the pages and their pictures lie.
    static std::filesystem::path folder();

    static QUrl addressOf(const QString& topic);
    static QUrl searchAddress(const QString& phrase);

    /// The start page, and the topics that it links to.
    std::vector<const Topic*> contents() const;
    /// Null when there is none with this id or alias.
    const Topic* find(const QString& name) const;
    /// The topic that an address names; null for a search, and for one that the manual lacks.
    const Topic* topicAt(const QUrl& address) const;
    /// What to show for an address, in Markdown.
    QString page(const QUrl& address) const;
    /// The topics that mention the words of a phrase, whatever their form, best first.
    std::vector<const Topic*> search(const QString& phrase, std::size_t limit) const;
    /// The same as a Markdown list, with the line of each that says most. Empty when no topic fits.
    QString results(const QString& phrase, std::size_t limit) const;

    /// A text that shows in Markdown as it is.
    static QString literal(const QString& text);

private:
    std::vector<Topic> topics_;
    std::unique_ptr<Ks::Store::Database> index_;
};

}  // namespace Ku::Commands
