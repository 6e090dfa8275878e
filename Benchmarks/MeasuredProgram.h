#pragma once

#include <QtCore/QStringList>

#include <ctime>
#include <functional>
#include <vector>

namespace benchmark {
class State;
}

/// The benchmark program, started with this argument, is the application with a few more text commands.
inline constexpr char measuredProgramArgument[] = "beProgram";
int beMeasuredProgram(int count, char** arguments);

/// What a user notices of a text command, until its result is visible or stored in the service.
struct Measurement {
    double milliseconds = 0;
    /// The longest time in which the window couldn't paint, also while the picture was refined afterwards.
    double longestFreeze = 0;
    /// The program's largest memory since its start.
    double peakMegabytes = 0;
};

double peakMegabytes();
/// The number of files in the user's projects. An empty upload queue doesn't show that files have arrived,
/// since failed imports leave it too.
int storedFiles();
/// The processor time in milliseconds, of this thread or of the whole program: `CLOCK_THREAD_CPUTIME_ID` or
/// `CLOCK_PROCESS_CPUTIME_ID`.
double processorTime(clockid_t whose);
/// The text in which a text command returns a measurement to `runProgram`.
QString reportOf(const Measurement& found);
/// Returns a line for `runProgram` that runs `line` and measures it.
QString measured(const QString& line);
/// Runs the lines in a new process and returns the measurements; none after a failure.
std::vector<Measurement> runProgram(const QString& dataFolder, const QStringList& lines);

/// In each round, runs the lines and then `bare`, which does only the least work for the same result, such as
/// writing the same bytes, and returns its time. Compares the median of the last measurements with that of
/// the bare work, so that a single disturbance by another program doesn't count.
void compare(benchmark::State& state, const QStringList& lines, const std::function<double()>& bare);
