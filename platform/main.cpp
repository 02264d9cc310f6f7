#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"

int main(int argc, char **argv) {
    kernel::process_remember(argc, argv);
    kernel::start();
    return 0;
}
