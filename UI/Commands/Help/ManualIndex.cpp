#include "UI/Commands/Help/ManualIndex.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QSet>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <ranges>

namespace Ku::Commands {

namespace {

/// How much a word counts in an answer: in its heading, in its text, and in the subject of its page. A word
/// that is in several of them counts a little more.
constexpr double inHeading = 1, inText = 0.5, inSubject = 0.3, inSeveral = 0.1;
/// At most so many answers come from the same page, so that there is room for other pages.
constexpr int mostOfPage = 2;
/// The number of letters after which a question is cut off. Without this, the search for a long text that the
/// user has pasted would take seconds.
constexpr int longestQuestion = 1000;
/// How much a synonym or a word that is spelled alike counts, compared to the word of the question.
constexpr double similar = 0.5;
/// Most words that the manual doesn't contain are names of things that users design. For such a word, the
/// search also looks for "part", which counts only this much.
constexpr double guessed = 0.3;
constexpr char designedThing[] = "part";

/// Whether a word of a question doesn't say what the question is about.
bool isUnimportant(const QString& word) {
    static const QStringList common =
        QString(
            "a about actually after all already also always am an and another any anybody anymore anyone "
            "anything anyway anywhere apparently application are as at attention away bad be because been "
            "before being best better between bit bought but by came can come comes coming completely "
            "correct correctly could did do does doing done each easy either else enough even ever every "
            "everybody everyone everything everywhere exactly few fine five for four from further get "
            "gets getting give given go goes going gonna good got great guess had half happen happened "
            "happens has have having he hello help her here heres hes hey hi him his how hows hundred i "
            "id if ill im in instead into is it its ive just keeps know knows later let lets like lot "
            "made maybe me mean means might more most much must my myself never no not nothing now of off "
            "often ok okay on onto or other others otherwise ought our out over own particular per "
            "perhaps please possible pressed pressing probably properly quite rather really same say says "
            "seem seems shall she shes should simple simply since six so software some somehow something "
            "somewhere soon sorry still such suddenly supposed sure ten than thank thanks that thats the "
            "their them then there theres these they theyre thing things think this those though thought "
            "three through till time to today tomorrow tonight too try trying under understand until upon "
            "us use used using usually very via want wants was way ways we well went were weve whatever "
            "whats when whenever whether while whos why will with within without wonder wondering worse "
            "would yes yet you your youre yours yourself youve")
            .split(' ');
    bool isNumber = false;
    word.toInt(&isNumber);
    return isNumber || common.contains(word);
}

bool isVowel(QChar letter) {
    return QStringLiteral("aeiouy").contains(letter);
}

/// Removes the endings in which the forms of a word differ.
QString stemOf(QString word) {
    if (word.size() > 3 && word.endsWith('s') && !QStringLiteral("sui").contains(word[word.size() - 2]))
        word.chop(1);
    if (word.size() > 4 && word.endsWith("ie"))
        word.replace(word.size() - 2, 2, 'y');
    if (word.size() > 5 && word.endsWith("ly"))
        word.chop(2);
    for (const QString& ending : {QStringLiteral("ing"), QStringLiteral("ed")}) {
        const QString rest = word.left(word.size() - ending.size());
        if (word.endsWith(ending) && rest.size() > 2 && std::ranges::any_of(rest, isVowel)) {
            word = rest;
            break;
        }
    }
    if (word.size() > 3 && word.endsWith('e'))
        word.chop(1);
    if (word.size() > 3 && word.back() == word[word.size() - 2] && !isVowel(word.back()))
        word.chop(1);
    if (word.size() > 3 && word.endsWith('i'))
        word.back() = 'y';
    return word;
}

/// Counts the letters that differ between two words: missing, wrong, additional or exchanged ones.
int differences(const QString& a, const QString& b) {
    const auto width = b.size() + 1;
    std::vector<int> counts((a.size() + 1) * width);
    for (int i = 0; i <= a.size(); ++i) {
        for (int j = 0; j <= b.size(); ++j) {
            int* const here = &counts[i * width + j];
            if (i == 0 || j == 0) {
                *here = i + j;
                continue;
            }
            *here = std::min({here[-width] + 1, here[-1] + 1, here[-width - 1] + int(a[i - 1] != b[j - 1])});
            if (i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1])
                *here = std::min(*here, here[-2 * width - 2] + 1);
        }
    }
    return counts.back();
}

}  // namespace

ManualIndex::ManualIndex(const QString& synonyms) {
    for (const QString& line : synonyms.split('\n')) {
        QStringList group;
        for (const QString& word : line.section('#', 0, 0).split(' ', Qt::SkipEmptyParts))
            group += stemOf(word);
        for (const QString& word : group)
            synonyms_[word] += group;
    }
}

/// Returns the words of a text without their endings. Two words in a row become one if the synonyms contain
/// them as one word. The name of a text command is one word, too. `withParts` also adds the single words of
/// which these consist, and words that are unimportant in a question.
QStringList ManualIndex::wordsOf(const QString& text, bool withParts) const {
    static const QRegularExpression pattern("[^\\W_]+([.'’][^\\W_]+)*",
                                            QRegularExpression::UseUnicodePropertiesOption);
    QStringList words, found;
    for (const QRegularExpressionMatch& match : pattern.globalMatch(text.toLower()))
        words += match.captured().remove('\'').remove(QChar(0x2019));
    for (int i = 0; i < words.size(); ++i) {
        QStringList parts = words[i].split('.');
        if (const QString both = i + 1 < words.size() ? stemOf(words[i] + words[i + 1]) : QString();
            synonyms_.contains(both)) {
            found += both;
            parts += words[++i];
        } else if (withParts || !isUnimportant(words[i])) {
            found += stemOf(words[i]);
        }
        if (withParts && parts.size() > 1) {
            for (const QString& part : parts)
                found += stemOf(part);
        }
    }
    return found;
}

void ManualIndex::add(Answer answer, const QString& subject, const QString& heading) {
    const int position = int(answers_.size());
    const auto count = [&](const QString& text, double weight) {
        const QStringList words = wordsOf(text, true);
        for (const QString& word : QSet<QString>(words.begin(), words.end())) {
            double& counted = occurrences_[word][position];
            counted = counted > 0 ? weight + inSeveral : weight;
        }
    };
    count(subject, inSubject);
    count(answer.text, inText);
    count(heading, inHeading);
    answers_.push_back(std::move(answer));
}

bool ManualIndex::isKnown(const QString& word) const {
    return occurrences_.contains(word) || synonyms_.contains(word);
}

/// Divides a word such as "partlist" into two known ones.
QStringList ManualIndex::partsOf(const QString& word) const {
    for (int length = 3; length <= word.size() - 3; ++length) {
        const QStringList parts{stemOf(word.left(length)), stemOf(word.mid(length))};
        if (std::ranges::all_of(parts, std::bind_front(&ManualIndex::isKnown, this)))
            return parts;
    }
    return {};
}

QStringList ManualIndex::spelledLike(const QString& word) const {
    QStringList alike;
    int fewest = word.size() < 4 ? 0 : word.size() < 8 ? 1 : 2;
    const auto compare = [&](const QString& known) {
        if (known.size() < 3 || known[0] != word[0] || std::abs(known.size() - word.size()) > fewest)
            return;
        const int count = differences(word, known);
        if (count < fewest)
            alike.clear();
        if (count <= fewest)
            alike += known;
        fewest = std::min(fewest, count);
    };
    std::for_each(occurrences_.keyBegin(), occurrences_.keyEnd(), compare);
    std::for_each(synonyms_.keyBegin(), synonyms_.keyEnd(), compare);
    return alike;
}

std::vector<ManualIndex::Meanings> ManualIndex::meaningsOf(const QString& question) const {
    std::vector<Meanings> all;
    const auto add = [&](const QStringList& words, double fits) {
        Meanings meanings;
        for (const QString& word : words) {
            for (const QString& synonym : synonyms_.value(word))
                meanings[synonym] = std::max(meanings.value(synonym), fits * similar);
        }
        for (const QString& word : words)
            meanings[word] = fits;
        all.push_back(std::move(meanings));
    };
    bool isAnyUnknown = false;
    for (const QString& word : wordsOf(question, false)) {
        if (isKnown(word)) {
            add({word}, 1);
        } else if (const QStringList alike = spelledLike(word); !alike.empty()) {
            add(alike, similar);
        } else if (const QStringList parts = partsOf(word); !parts.empty()) {
            for (const QString& part : parts)
                add({part}, similar);
        } else {
            isAnyUnknown = true;
        }
    }
    if (isAnyUnknown && !all.empty())
        add({designedThing}, guessed);
    return all;
}

std::vector<ManualIndex::Answer> ManualIndex::find(const QString& question, std::size_t limit) const {
    std::vector<double> scores(answers_.size());
    for (const Meanings& meanings : meaningsOf(question.left(longestQuestion))) {
        std::map<int, double> fits;
        for (const auto& [word, similarity] : meanings.asKeyValueRange()) {
            const auto found = occurrences_.value(word);
            // The fewer answers contain a word, the more it says about the question.
            const double count = std::accumulate(found.begin(), found.end(), 0.0);
            const double importance = std::log(1 + double(answers_.size()) / (1 + count));
            for (const auto& [answer, weight] : found.asKeyValueRange())
                fits[answer] = std::max(fits[answer], similarity * weight * importance);
        }
        for (const auto& [answer, fit] : fits)
            scores[answer] += fit;
    }
    std::vector<std::size_t> order(scores.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](std::size_t answer) { return scores[answer]; });
    std::vector<Answer> found;
    for (const std::size_t answer : order) {
        if (found.size() == limit || scores[answer] <= 0)
            break;
        if (std::ranges::count(found, answers_[answer].page, &Answer::page) < mostOfPage)
            found.push_back(answers_[answer]);
    }
    return found;
}

}  // namespace Ku::Commands
