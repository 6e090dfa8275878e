#pragma once

#include <QtCore/QStringList>

#include <ctime>
#include <functional>
#include <vector>

namespace benchmark {
class State;
}

/// Called with this word, the benchmarks are the program itself, with a few more text commands.
inline constexpr char measuredProgramArgument[] = "beProgram";
int beMeasuredProgram(int count, char** arguments);

/// What a user meets, from a text command to its result in the window and in the store.
struct Measurement {
    double milliseconds = 0;
    /// The longest time in which the window couldn't paint, until the picture was as good as it gets.
    double longestFreeze = 0;
    /// Of the program since its start.
    double peakMegabytes = 0;
};

double peakMegabytes();
/// In milliseconds, of this thread or of the whole program: `CLOCK_THREAD_CPUTIME_ID` or
/// `CLOCK_PROCESS_CPUTIME_ID`.
double processorTime(clockid_t whose);
/// What a text command of the benchmarks answers, so that `runProgram` finds it.
QString reportOf(const Measurement& found);
QString measured(const QString& line);
/// Runs the lines in a program of their own. Returns what was found for the measured ones; nothing after a
/// failure.
std::vector<Measurement> runProgram(const QString& dataFolder, const QStringList& lines);

/// Runs the lines in each round, and reports the last measured one against what `bare` takes.
void compare(benchmark::State& state, const QStringList& lines, const std::function<double()>& bare);
