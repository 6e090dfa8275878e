#include "UI/Commands/Help/ManualIndex.h"

#include <QtCore/QRegularExpression>
#include <QtCore/QSet>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <ranges>

namespace Ku::Commands {

namespace {

/// How much a word counts in an answer. All answers of a page have its subject, so those that also have the
/// word in their text are a little better, and those below a heading with the word once more.
constexpr double inText = 0.5, inSubject = 1, inBoth = 1.1, inHeading = 0.1;
/// How much a synonym or a word that is spelled alike counts, compared to the word of the question.
constexpr double similar = 0.6;
/// A word that the manual doesn't contain is mostly the name of a thing that the user designs.
constexpr double guessed = 0.3;
constexpr char designedThing[] = "part";

bool isUnimportant(const QString& word) {
    static const QStringList common =
        QString(
            "a about actually after all already also always am an and another any anybody anymore anyone "
            "anything anyway anywhere apparently application are arent as ask asked asking at attention "
            "away bad be because been before being best better between bit bought but by came can cannot "
            "cant come comes coming completely correct correctly could couldn couldnt d did didn didnt do "
            "does doesn doesnt doing don done dont each easy either else enough even ever every everybody "
            "everyone everything everywhere exactly few fine five for four from further get gets getting "
            "give given go goes going gonna good got great guess had half happen happened happens has "
            "hasnt have havent having he hello help her here hey hi him his how hows hundred i if im in "
            "instead into is isn isnt it its ive just kind know knows later let like ll lot m made make "
            "makes making many maybe me mean means might more most much must my myself need needs never "
            "no not nothing now of off often ok okay on once one only onto or other others otherwise "
            "ought our out over own particular pay per perhaps please possible pressed pressing probably "
            "program properly quite rather re really s same say says seem seems shall she should shouldn "
            "shouldnt simple simply since six so software some somehow something somewhere soon sorry "
            "still such suddenly supposed sure t take taken takes ten than thank thanks that thats "
            "the their them then there theres these they thing things think this those though thought "
            "three through till time to today tomorrow tonight too took try trying two under understand "
            "until up upon us use used using usually ve very via want wants was wasn wasnt way ways we "
            "well went were werent what whatever whats when whenever where wheres whether which while "
            "whom whose why will with within without won wonder wondering wont worse would wouldnt yes "
            "yet you your yours yourself")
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

/// Returns the words of a text without their endings. Two words that the synonyms have as one become one, and
/// the name of a text command is a word too. `withParts` also adds the parts of such words.
QStringList ManualIndex::wordsOf(const QString& text, bool withParts) const {
    static const QRegularExpression pattern("[^\\W_]+(\\.[^\\W_]+)*",
                                            QRegularExpression::UseUnicodePropertiesOption);
    QStringList words, found;
    for (const QRegularExpressionMatch& match : pattern.globalMatch(text.toLower()))
        words += match.captured();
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
    const auto wordsIn = [this](const QString& text) {
        const QStringList words = wordsOf(text, true);
        return QSet<QString>(words.begin(), words.end());
    };
    for (const QString& word : wordsIn(answer.section + ' ' + answer.text))
        occurrences_[word][position] = inText;
    for (const QString& word : wordsIn(subject + ' ' + heading)) {
        double& weight = occurrences_[word][position];
        weight = weight > 0 ? inBoth : inSubject;
    }
    for (const QString& word : wordsIn(heading))
        occurrences_[word][position] += inHeading;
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
        } else if (const QStringList parts = partsOf(word); !parts.empty()) {
            for (const QString& part : parts)
                add({part}, 1);
        } else if (const QStringList alike = spelledLike(word); !alike.empty()) {
            add(alike, similar);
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
    const int pages = answers_.empty() ? 0 : answers_.back().page + 1;
    for (const Meanings& meanings : meaningsOf(question)) {
        QHash<int, double> fits;
        std::map<int, double> onPages;
        for (const auto& [word, similarity] : meanings.asKeyValueRange()) {
            for (const auto& [answer, weight] : occurrences_.value(word).asKeyValueRange()) {
                fits[answer] = std::max(fits[answer], similarity * weight);
                double& onPage = onPages[answers_[answer].page];
                onPage = std::max(onPage, fits[answer]);
            }
        }
        // The fewer pages contain a word, the more it says about the question.
        double count = 0;
        for (const auto& [page, fit] : onPages)
            count += fit;
        for (const auto& [answer, fit] : fits.asKeyValueRange())
            scores[answer] += fit * std::log(1 + pages / (1 + count));
    }
    std::map<int, std::size_t> best;
    for (std::size_t i = 0; i < scores.size(); ++i) {
        const auto [former, isFirst] = best.emplace(answers_[i].page, i);
        if (scores[i] > scores[former->second])
            former->second = i;
    }
    std::vector<std::size_t> order;
    for (const auto& [page, answer] : best) {
        if (scores[answer] > 0)
            order.push_back(answer);
    }
    std::ranges::stable_sort(order, std::greater(), [&](std::size_t answer) { return scores[answer]; });
    std::vector<Answer> found;
    for (const std::size_t answer : order | std::views::take(limit))
        found.push_back(answers_[answer]);
    return found;
}

}  // namespace Ku::Commands
