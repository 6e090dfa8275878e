#pragma once

#include "UI/Commands/Help/ManualIndex.h"

#include <QtCore/QUrl>

#include <filesystem>

namespace Ku::Commands {

/// The help pages that come with the program. Each topic is a Markdown file in Resources/Manual. The
/// reference of text commands and Python modules is created from their help texts. Pages for developers are
/// in the folder Developers.
class Manual {
public:
    /// Addresses with this host are pages of the manual.
    static constexpr char host[] = "help.veltra.local";

    struct Topic {
        QString id, title;
        /// The text in Markdown.
        QString text;
        /// Other names with which an address can request the topic: help ids, command ids, or paths of web
        /// sites.
        QStringList aliases;
        /// Other words for the subject, which the text doesn't contain but users may search for.
        QString words;
        bool isForDevelopers = false;
    };

    Manual();

    /// The folder with the pages and their pictures.
    static std::filesystem::path folder();

    static QUrl addressOf(const QString& topic);
    static QUrl searchAddress(const QString& phrase);

    /// Returns the start page and the topics that it links to.
    std::vector<const Topic*> contents() const;
    /// Returns null if there is no topic with this id or alias.
    const Topic* find(const QString& name) const;
    /// Returns the topic for an address; null for a search, and for a topic that the manual doesn't contain.
    const Topic* topicAt(const QUrl& address) const;
    /// Returns the text for an address in Markdown.
    QString page(const QUrl& address) const;
    /// Returns the best answers to a question in Markdown, each below a link to its section. The best one is
    /// the first; those for developers are the last. Empty if there is none.
    QString results(const QString& question, std::size_t limit) const;

    /// Escapes a text, so that Markdown shows it unchanged.
    static QString literal(const QString& text);

private:
    std::vector<Topic> topics_;
    ManualIndex index_, developersIndex_;
};

}  // namespace Ku::Commands
