#include "Application/Program.h"
#include "Application/Usage.h"

#include <fcntl.h>
#include <unistd.h>

#include <iostream>

/// Opens /dev/null for each standard stream that is closed. Otherwise the next opened file would get the
/// stream's number, and everything that is printed would be written into that file.
static void occupyClosedStreams() {
    int descriptor = 0;
    while (descriptor >= 0 && descriptor <= STDERR_FILENO)
        descriptor = ::open("/dev/null", O_RDONLY);
    ::close(descriptor);
}

int main(int count, char** arguments) {
    occupyClosedStreams();
    const auto answered = Veltra::readCommandLine(count, arguments);
    const int status = answered ? *answered : Veltra::Program(count, arguments).run();
    if (std::cout.flush())
        return status;
    std::cerr << "Not everything could be printed on standard output." << std::endl;
    return status == 0 ? 1 : status;
}
