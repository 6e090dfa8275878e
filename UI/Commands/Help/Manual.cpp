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

/// The first line of a file may list its aliases in a comment; the heading follows.
Topic readTopic(const std::filesystem::path& file) {
    Topic topic{.id = Ks::toQString(file.stem().string()),
                .text = Ks::toQString(Ks::FileUtil::readTextFile(file).value_or(""))};
    static const QRegularExpression comment("^<!--(.*?)-->\\s*",
                                            QRegularExpression::DotMatchesEverythingOption);
    if (const auto aliases = comment.match(topic.text); aliases.hasMatch()) {
        topic.aliases = aliases.captured(1).simplified().split(' ');
        topic.text.remove(0, aliases.capturedLength());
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

/// The words of a phrase that tell what it is about, without a plural ending.
QStringList keywords(const QString& phrase) {
    static const QRegularExpression between("[^\\w.]+|\\.(?!\\w)",
                                            QRegularExpression::UseUnicodePropertiesOption);
    static const QStringList common =
        QString("an and are can do does for how in is it me my of on or the to what where why with")
            .split(' ');
    QStringList words;
    for (const QString& word : phrase.toLower().split(between, Qt::SkipEmptyParts)) {
        if (word.size() > 1 && !common.contains(word))
            words += word.size() > 3 && word.endsWith('s') ? word.chopped(1) : word;
    }
    return words;
}

int mentions(const QString& text, const QStringList& words) {
    return int(std::ranges::count_if(
        words, [&](const QString& word) { return text.contains(word, Qt::CaseInsensitive); }));
}

/// The line of a topic that says most about the words. The manual's paragraphs are single lines.
QString excerpt(const Topic& topic, const QStringList& words) {
    QStringList lines = topic.text.split('\n', Qt::SkipEmptyParts);
    lines.removeIf([](const QString& line) { return line.startsWith('#'); });
    const auto best =
        std::ranges::max_element(lines, {}, [&](const QString& line) { return mentions(line, words); });
    static const QRegularExpression bullet("^(-|\\d+\\.) ");
    return best != lines.end() ? best->remove(bullet) : QString();
}

}  // namespace

Manual::Manual() {
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(Resources::folder() / "Manual", missing)) {
        Topic topic = readTopic(file.path());
        if (topic.id == "text-commands")
            topic.text += textCommandReference();
        if (topic.id == "python")
            topic.text += pythonReference();
        topics_.push_back(std::move(topic));
    }
    std::ranges::sort(topics_, {}, &Topic::id);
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
    // The product's help begins with its name and a language; translated pages end in one.
    static const QRegularExpression language("^/view/\\w+/[\\w-]+|_[A-Z]{3}$");
    const QStringList steps = address.path().remove(language).split('/', Qt::SkipEmptyParts);
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        // The store's start page is an "Index" too.
        if (const Topic* topic = find(*step); topic && (topic->id != "index" || steps.size() == 1))
            return topic;
    }
    return steps.isEmpty() ? find("index") : nullptr;
}

QString Manual::page(const QUrl& address) const {
    if (const Topic* topic = topicAt(address))
        return topic->text;
    if (const QString phrase = queryValue(address, "query"); !phrase.isEmpty()) {
        const QString found = search(phrase, topics_.size());
        return "# " + localizedQString("ManualResults", "Results for “%1”").arg(literal(phrase)) + "\n\n" +
               (found.isEmpty() ? localizedQString("ManualNoResults", "No page mentions these words.")
                                : found);
    }
    return localizedQString("ManualNoPage",
                            "# No page about this\n\nSearch the manual, or begin at its [contents](index).");
}

QString Manual::search(const QString& phrase, std::size_t limit) const {
    const QStringList words = keywords(phrase);
    std::multimap<int, const Topic*, std::greater<>> ranked;
    for (const Topic& topic : topics_) {
        const int found = mentions(topic.text, words);
        if (found == 0 || topic.id == "index")
            continue;
        // The references mention nearly everything.
        const bool isReference = topic.id == "text-commands" || topic.id == "python";
        int times = 0;
        for (const QString& word : words)
            times += int(topic.text.count(word, Qt::CaseInsensitive));
        ranked.emplace(8 * found + 6 * mentions(topic.title, words) + (isReference ? 0 : std::min(times, 6)),
                       &topic);
    }
    QString list;
    for (auto hit = ranked.begin(); hit != ranked.end() && limit > 0; ++hit, --limit)
        list += "**[" + hit->second->title + "](" + hit->second->id + ")**\n\n" +
                excerpt(*hit->second, words) + "\n\n";
    return list;
}

QString Manual::literal(const QString& text) {
    static const QRegularExpression punctuation("([!-/:-@\\[-`{-~])");
    // Dots stay, so that the names of text commands can be found.
    return QString(text).replace(punctuation, "\\\\1").replace("\\.", ".");
}

}  // namespace Ku::Commands
