#include "Application/Program.h"
#include "Application/Usage.h"

#include <iostream>

int main(int count, char** arguments) {
    const auto answered = Veltra::readCommandLine(count, arguments);
    const int status = answered ? *answered : Veltra::Program(count, arguments).run();
    if (std::cout.flush())
        return status;
    std::cerr << "Not everything could be printed on standard output." << std::endl;
    return status == 0 ? 1 : status;
}
