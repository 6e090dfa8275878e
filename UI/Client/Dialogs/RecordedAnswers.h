#pragma once

namespace Ku {

/// While this object exists, message boxes ignore the answers of `Transcripting.Answer`, since the question
/// is about something that the recording doesn't know.
class WithoutRecordedAnswers {
public:
    WithoutRecordedAnswers();
    ~WithoutRecordedAnswers();
    WithoutRecordedAnswers(const WithoutRecordedAnswers&) = delete;
    WithoutRecordedAnswers& operator=(const WithoutRecordedAnswers&) = delete;
};

}  // namespace Ku
