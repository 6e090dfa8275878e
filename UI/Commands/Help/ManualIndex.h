#pragma once

#include <QtCore/QHash>
#include <QtCore/QStringList>

#include <vector>

namespace Ku::Commands {

/// Finds the paragraphs that answer a question. Users call things by other names than the manual does, and
/// misspell them, so a word also finds its synonyms, and an unknown word finds those that are spelled alike.
class ManualIndex {
public:
    struct Answer {
        /// The position of the page in the manual.
        int page = 0;
        /// The heading above the paragraph; empty at the beginning of a page.
        QString section;
        QString text;
    };

    /// Each line of `synonyms` has words with the same meaning. Two words that some users write as one, such
    /// as "screen shot", are written as one there.
    explicit ManualIndex(const QString& synonyms);

    /// `subject` has the words for the answer's page and section. `heading` has the words for the answer
    /// itself, which count most.
    void add(Answer answer, const QString& subject, const QString& heading);
    /// Returns the best answers, the best one first.
    std::vector<Answer> find(const QString& question, std::size_t limit) const;

private:
    /// Words that can stand for one word of a question, and how well each fits.
    using Meanings = QHash<QString, double>;

    QStringList wordsOf(const QString& text, bool withParts) const;
    std::vector<Meanings> meaningsOf(const QString& question) const;
    bool isKnown(const QString& word) const;
    QStringList partsOf(const QString& word) const;
    QStringList spelledLike(const QString& word) const;

    QHash<QString, QStringList> synonyms_;
    /// The answers that contain a word, and how much it counts there.
    QHash<QString, QHash<int, double>> occurrences_;
    std::vector<Answer> answers_;
};

}  // namespace Ku::Commands
