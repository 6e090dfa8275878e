/*
 * Loads the help pages once, splits them into paragraphs for searching, and answers addresses with
 * Markdown. The constructor reads the topics, adds the generated references, sorts, and then fills
 * two indexes, one of them for developers' pages. Answers from the indexes name a topic by its
 * position in the sorted list, so its order must not change afterwards. For an address, page()
 * first looks for a topic, then for a search phrase, and otherwise says that there is no page.
 */
#include "UI/Commands/Help/Manual.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Python.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QUrlQuery>

namespace Ku::Commands {

namespace {

using Topic = Manual::Topic;

/// Reads a topic. The file may begin with a comment that contains the aliases and, after "words:", other
/// names for the subject. The heading follows.
Topic readTopic(const std::filesystem::path& file) {
    Topic topic{.id = Ks::toQString(file.stem().string()),
                .text = Ks::toQString(Ks::FileUtil::readTextFile(file).value_or("")),
                .isForDevelopers = file.parent_path().filename() == "Developers"};
    // Both groups are lazy, so the aliases end at the first "words:". A head with "a b words: c d"
    // gives the aliases "a" and "b" and the words " c d".
    static const QRegularExpression comment("^<!--(.*?)(?:words:(.*?))?-->\\s*",
                                            QRegularExpression::DotMatchesEverythingOption);
    if (const auto head = comment.match(topic.text); head.hasMatch()) {
        topic.aliases = head.captured(1).simplified().split(' ', Qt::SkipEmptyParts);
        topic.words = head.captured(2);
        // The title is read from the first line, so the comment and the space after it must be
        // gone by then.
        topic.text.remove(0, head.capturedLength());
    }
    topic.title = topic.text.section('\n', 0, 0).mid(2);
    return topic;
}

QString entry(const QString& name, const Ks::HString& help) {
    // Line breaks in the help are removed because addTo() takes each line for a separate
    // paragraph.
    return "- `" + name + "` " + Manual::literal(Ks::toQString(help).simplified()) + '\n';
}

QString textCommandReference() {
    const auto* manager = Ks::TextCommandMgr::get();
    std::map<Ks::HString, QStringList> areas;
    for (const Ks::TextCommand* command : manager->commands())
        areas[command->area()] +=
            entry(Ks::toQString(command->area() + '.' + command->name()), command->description());
    QString text;
    for (auto& [area, entries] : areas) {
        // Entries of an area begin alike, so this orders them by command name.
        entries.sort(Qt::CaseInsensitive);
        text += "\n## " + Ks::toQString(area) + "\n\n" +
                Manual::literal(Ks::toQString(manager->areaDescription(area))) + "\n\n" + entries.join("");
    }
    return text;
}

QString pythonReference() {
    QString text;
    for (const Ks::PythonApiModule* module : Ks::PythonApiModule::all()) {
        text += "\n## " + Manual::literal(Ks::toQString(module->name())) + "\n\n" +
                Manual::literal(Ks::toQString(module->help())) + "\n\n";
        for (const Ks::PythonTextCommandInfo* call : module->functions()) {
            QStringList arguments;
            for (const Ks::HString& keyword : call->form().keywords)
                arguments += Ks::toQString(keyword);
            text += entry(Ks::toQString(call->form().function) + '(' + arguments.join(", ") + ')',
                          call->command().help());
        }
    }
    return text;
}

QString queryValue(const QUrl& address, const char* name) {
    return QUrlQuery(address).queryItemValue(name, QUrl::FullyDecoded);
}

/// Adds the paragraphs of a page to the index. Each is a single line. A few words in bold at its beginning
/// are its heading. If there are none, the title above counts as the heading, but only for the first
/// paragraph below it. A comment above a paragraph has other words for the same matter, which users may
/// search for. Returns the text of the page without these comments.
QString addTo(ManualIndex& index, const Topic& topic, int page) {
    static const QRegularExpression comment("^<!-- words: (.*) -->$"), bullet("^(-|\\d+\\.) "),
        beginning("^\\*\\*[^*]+\\*\\*");
    QString section, title = topic.title, words;
    QStringList shown{topic.text.section('\n', 0, 0)};
    for (QString& line : topic.text.section('\n', 1).split('\n')) {
        if (const auto others = comment.match(line); others.hasMatch()) {
            words = others.captured(1);
            continue;
        }
        shown += line;
        if (line.startsWith("## ")) {
            section = title = line.mid(3);
        } else if (!line.isEmpty() && !line.startsWith('!')) {
            // Bold words after a bullet or number count as a heading only once this is removed.
            // The line was copied to the shown text before, so the page keeps its bullets.
            line.remove(bullet);
            const auto lead = beginning.match(line);
            index.add({page, section, line}, topic.title + ' ' + topic.words + ' ' + section,
                      (lead.hasMatch() ? lead.captured() : title) + ' ' + words);
            // The first paragraph uses up the title even if it has its own bold heading. The
            // section stays, since later paragraphs still link to it.
            title.clear();
            words.clear();
        }
    }
    return shown.join('\n');
}

}  // namespace

Manual::Manual()
    : index_(Ks::toQString(Ks::FileUtil::readTextFile(folder() / "synonyms.txt").value_or(""))),
      developersIndex_({}) {
    // With the error code, a folder that can't be opened gives an empty loop instead of an
    // exception.
    std::error_code missing;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder(), missing)) {
        if (file.path().extension() != ".md")
            continue;
        Topic topic = readTopic(file.path());
        // The references are added before indexing, so that the search covers them. They list what
        // is registered at this moment; later commands don't appear.
        if (topic.id == "text-commands")
            topic.text += textCommandReference();
        if (topic.id == "python")
            topic.text += pythonReference();
        topics_.push_back(std::move(topic));
    }
    // Must precede the indexing, which stores positions in this list as page numbers.
    std::ranges::sort(topics_, {}, &Topic::id);
    for (std::size_t page = 0; page < topics_.size(); ++page) {
        if (Topic& topic = topics_[page]; topic.id != "index")
            topic.text = addTo(topic.isForDevelopers ? developersIndex_ : index_, topic, int(page));
    }
}

std::filesystem::path Manual::folder() {
    return Resources::folder() / "Manual";
}

QUrl Manual::addressOf(const QString& topic) {
    return QUrl(QStringLiteral("https://") + host + '/' + topic);
}

QUrl Manual::searchAddress(const QString& phrase) {
    // Without the encoding, an "&" in the phrase would end the query value early.
    return addressOf("?query=" + QUrl::toPercentEncoding(phrase.trimmed()));
}

std::vector<const Topic*> Manual::contents() const {
    const Topic* const start = find("index");
    if (!start)
        return {};
    std::vector<const Topic*> listed{start};
    // Matches only plain topic names: "](saving)" counts, but targets with a dot, slash, colon or
    // "#" don't.
    static const QRegularExpression link("\\]\\(([\\w-]+)\\)");
    for (const QRegularExpressionMatch& match : link.globalMatch(start->text)) {
        if (const Topic* topic = find(match.captured(1)); topic && !std::ranges::count(listed, topic))
            listed.push_back(topic);
    }
    return listed;
}

const Topic* Manual::find(const QString& name) const {
    // Ids ignore case, aliases don't. The first match in the order of ids wins, so an alias "b" of
    // topic "a" hides a topic "b".
    const auto found = std::ranges::find_if(topics_, [&](const Topic& topic) {
        return topic.id.compare(name, Qt::CaseInsensitive) == 0 || topic.aliases.contains(name);
    });
    return found != topics_.end() ? &*found : nullptr;
}

const Topic* Manual::topicAt(const QUrl& address) const {
    if (!queryValue(address, "query").isEmpty())
        return nullptr;
    // An address with such an id is decided by it alone; its path isn't tried if the id is
    // unknown.
    if (QString id = queryValue(address, "guid") + queryValue(address, "contextId"); !id.isEmpty())
        return find(id.remove("LP-STEPS-"));
    // Addresses of the product's help begin with its name and a language. Those of translated pages end with
    // a language code.
    static const QRegularExpression language("^/view/\\w+/[\\w-]+|_[A-Z]{3}$");
    // For example, "/view/App/ENU/Saving_DEU" leaves the single step "Saving".
    const QStringList steps = address.path().remove(language).split('/', Qt::SkipEmptyParts);
    // Goes from the last step to the first, so an unknown last step falls back to the one before
    // it.
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        // The address of the app store also ends with "Index", but doesn't mean the manual's start page.
        if (const Topic* topic = find(*step); topic && (topic->id != "index" || steps.size() == 1))
            return topic;
    }
    return steps.isEmpty() ? find("index") : nullptr;
}

QString Manual::page(const QUrl& address) const {
    if (const Topic* topic = topicAt(address))
        return topic->text;
    if (const QString phrase = queryValue(address, "query"); !phrase.isEmpty()) {
        const QString found = results(phrase, 10);
        return "# " + localizedQString("ManualResults", "Results for “%1”").arg(literal(phrase)) + "\n\n" +
               (found.isEmpty() ? localizedQString("ManualNoResults", "No page mentions these words.")
                                : found);
    }
    return localizedQString("ManualNoPage",
                            "# No page about this\n\nSearch the manual, or begin at its [contents](index).");
}

QString Manual::results(const QString& question, std::size_t limit) const {
    auto answers = index_.find(question, limit);
    // The subtraction can't go below zero, as find() returns at most `limit` answers. With a limit
    // of 10 and 7 answers, developers' pages get up to 3 places.
    std::ranges::move(developersIndex_.find(question, limit - answers.size()), std::back_inserter(answers));
    QString list;
    for (const ManualIndex::Answer& answer : answers) {
        const Topic& topic = topics_[answer.page];
        QString name = topic.title, address = topic.id;
        if (!answer.section.isEmpty()) {
            name += " › " + answer.section;
            // Undoes the escapes of literal() in generated headings, then encodes, since a space
            // would break the Markdown link: "my\_part a" becomes "my_part%20a".
            address += '#' + QUrl::toPercentEncoding(QString(answer.section).remove('\\'));
        }
        list += "**[" + name + "](" + address + ")**\n\n" + answer.text + "\n\n";
    }
    return list;
}

QString Manual::literal(const QString& text) {
    // The ranges cover the ASCII punctuation: "a_b.c" first becomes "a\_b\.c", then "a\_b.c".
    static const QRegularExpression punctuation("([!-/:-@\\[-`{-~])");
    // Dots aren't escaped, so that the search finds the names of text commands.
    return QString(text).replace(punctuation, "\\\\1").replace("\\.", ".");
}

}  // namespace Ku::Commands
