// quorvane-qt: the node with windows.

#include "qt/gui_main.h"

int main(int argc, char* argv[]) { return GuiMain(argc, argv); }
