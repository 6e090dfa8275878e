#include "UI/Commands/Help/Manual.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Service/Database.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QUrlQuery>

namespace Ku::Commands {

namespace {

using Ks::Store::Database;
using Topic = Manual::Topic;

/// Reads a topic. The file may begin with a comment that contains the aliases and, after "words:", other
/// names for the subject. The heading follows.
Topic readTopic(const std::filesystem::path& file) {
    Topic topic{.id = Ks::toQString(file.stem().string()),
                .text = Ks::toQString(Ks::FileUtil::readTextFile(file).value_or("")),
                .isForDevelopers = file.parent_path().filename() == "Developers"};
    static const QRegularExpression comment("^<!--(.*?)(?:words:(.*?))?-->\\s*",
                                            QRegularExpression::DotMatchesEverythingOption);
    if (const auto head = comment.match(topic.text); head.hasMatch()) {
        topic.aliases = head.captured(1).simplified().split(' ', Qt::SkipEmptyParts);
        topic.words = head.captured(2);
        topic.text.remove(0, head.capturedLength());
    }
    topic.title = topic.text.section('\n', 0, 0).mid(2);
    return topic;
}

QString entry(const QString& name, const Ks::HString& help) {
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

/// Creates the search index, which finds words in all their forms. The row id in `pages` is the position of
/// the topic in the list. `lines` contains the lines that a search result can quote. Each paragraph of the
/// manual is a single line.
std::unique_ptr<Database> makeIndex(const std::vector<Topic>& topics) {
    auto index = std::make_unique<Database>(":memory:", false);
    index->script(
        "CREATE VIRTUAL TABLE pages USING fts5(isForDevelopers UNINDEXED, title, words, text, tokenize = "
        "porter);"
        "CREATE VIRTUAL TABLE lines USING fts5(page UNINDEXED, line, tokenize = porter);"
        "BEGIN");
    static const QRegularExpression bullet("^(-|\\d+\\.) ");
    for (std::size_t page = 0; page < topics.size(); ++page) {
        const Topic& topic = topics[page];
        if (topic.id == "index")
            continue;
        index->run("INSERT INTO pages (rowid, isForDevelopers, title, words, text) VALUES (?, ?, ?, ?, ?)",
                   page, topic.isForDevelopers, topic.title.toStdString(), topic.words.toStdString(),
                   topic.text.toStdString());
        for (QString& line : topic.text.split('\n', Qt::SkipEmptyParts)) {
            if (!line.startsWith('#') && !line.startsWith('!'))
                index->run("INSERT INTO lines (page, line) VALUES (?, ?)", page,
                           line.remove(bullet).toStdString());
        }
    }
    index->script("COMMIT");
    return index;
}

/// Returns the query for the important words of a phrase; empty if there are none.
Ks::HString queryFor(const QString& phrase) {
    static const QRegularExpression between("[^\\w.]+|\\.(?!\\w)",
                                            QRegularExpression::UseUnicodePropertiesOption);
    static const QStringList common =
        QString(
            "a about all am an and any anything are as at be been but by can could d did didn do does doesn "
            "don everything for from get getting give go got had has have help how i if in into is isn it "
            "its just let like ll m make me my need no not now of on one or other others please re s should "
            "so some somebody someone something t than that the their them then there these they thing "
            "things this those to too up use ve very want was way we what when where which who why will "
            "with won would you your")
            .split(' ');
    QStringList words;
    for (const QString& word : phrase.toLower().split(between, Qt::SkipEmptyParts)) {
        if (!common.contains(word))
            words += '"' + word + '"';
    }
    return words.join(" OR ").toStdString();
}

}  // namespace

Manual::Manual() {
    std::error_code missing;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder(), missing)) {
        if (file.path().extension() != ".md")
            continue;
        Topic topic = readTopic(file.path());
        if (topic.id == "text-commands")
            topic.text += textCommandReference();
        if (topic.id == "python")
            topic.text += pythonReference();
        topics_.push_back(std::move(topic));
    }
    std::ranges::sort(topics_, {}, &Topic::id);
    index_ = makeIndex(topics_);
}

Manual::~Manual() = default;

std::filesystem::path Manual::folder() {
    return Resources::folder() / "Manual";
}

QUrl Manual::addressOf(const QString& topic) {
    return QUrl(QStringLiteral("https://") + host + '/' + topic);
}

QUrl Manual::searchAddress(const QString& phrase) {
    return addressOf("?query=" + QUrl::toPercentEncoding(phrase));
}

std::vector<const Topic*> Manual::contents() const {
    const Topic* const start = find("index");
    if (!start)
        return {};
    std::vector<const Topic*> listed{start};
    static const QRegularExpression link("\\]\\(([\\w-]+)\\)");
    for (const QRegularExpressionMatch& match : link.globalMatch(start->text)) {
        if (const Topic* topic = find(match.captured(1)); topic && !std::ranges::count(listed, topic))
            listed.push_back(topic);
    }
    return listed;
}

const Topic* Manual::find(const QString& name) const {
    const auto found = std::ranges::find_if(topics_, [&](const Topic& topic) {
        return topic.id.compare(name, Qt::CaseInsensitive) == 0 || topic.aliases.contains(name);
    });
    return found != topics_.end() ? &*found : nullptr;
}

const Topic* Manual::topicAt(const QUrl& address) const {
    if (!queryValue(address, "query").isEmpty())
        return nullptr;
    if (QString id = queryValue(address, "guid") + queryValue(address, "contextId"); !id.isEmpty())
        return find(id.remove("LP-STEPS-"));
    // Addresses of the product's help begin with its name and a language. Those of translated pages end with
    // a language code.
    static const QRegularExpression language("^/view/\\w+/[\\w-]+|_[A-Z]{3}$");
    const QStringList steps = address.path().remove(language).split('/', Qt::SkipEmptyParts);
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        // The start page of the store is also called "Index".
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

std::vector<const Topic*> Manual::search(const QString& phrase, std::size_t limit) const {
    std::vector<const Topic*> found;
    // Words in the title count more than words in the text.
    if (const Ks::HString query = queryFor(phrase); !query.empty()) {
        for (const std::size_t page :
             index_->values<std::size_t>("SELECT rowid FROM pages WHERE pages MATCH ? "
                                         "ORDER BY isForDevelopers, bm25(pages, 0, 1, 1, 0.2) LIMIT ?",
                                         query, limit))
            found.push_back(&topics_[page]);
    }
    return found;
}

QString Manual::results(const QString& phrase, std::size_t limit) const {
    QString list;
    for (const Topic* topic : search(phrase, limit)) {
        const auto page = topic - topics_.data();
        auto line = index_->value<Ks::HString>(
            "SELECT line FROM lines WHERE lines MATCH ? AND page = ? ORDER BY rank", queryFor(phrase), page);
        if (!line)
            line = index_->value<Ks::HString>("SELECT line FROM lines WHERE page = ? ORDER BY rowid", page);
        list +=
            "**[" + topic->title + "](" + topic->id + ")**\n\n" + Ks::toQString(line.value_or("")) + "\n\n";
    }
    return list;
}

QString Manual::literal(const QString& text) {
    static const QRegularExpression punctuation("([!-/:-@\\[-`{-~])");
    // Dots aren't escaped, so that the names of text commands can be found.
    return QString(text).replace(punctuation, "\\\\1").replace("\\.", ".");
}

}  // namespace Ku::Commands
