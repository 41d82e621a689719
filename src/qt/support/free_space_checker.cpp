#include "qt/support/free_space_checker.h"

FreespaceChecker::FreespaceChecker(std::function<QString()> take_path) : m_take_path{take_path} {}

void FreespaceChecker::check() {}
