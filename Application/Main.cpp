#include "Application/Program.h"

int main(int count, char** arguments) {
    return Veltra::Program(count, arguments).run();
}
