// Writes a chain for bench/synchronisation: write_chain full|small COUNT FILE
#include "bench/support/chain_files.h"
#include "system/process.h"

#include <cstdlib>
#include <string_view>

int main(int count, char* arguments[])
{
    if (count != 4) return EXIT_FAILURE;
    PrepareProcessEnvironment();
    const auto write = std::string_view{arguments[1]} == "full" ? WriteFullBlocks : WriteSmallBlocks;
    write(arguments[3], std::atoi(arguments[2]));
}
