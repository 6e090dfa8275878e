#include "Application/Program.h"
#include "Application/Usage.h"

int main(int count, char** arguments) {
    if (const auto status = Veltra::readCommandLine(count, arguments))
        return *status;
    return Veltra::Program(count, arguments).run();
}
