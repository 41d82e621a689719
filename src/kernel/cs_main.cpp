/*
 * Defines the single lock object that the header declares.
 */
#include "kernel/cs_main.h"

RecursiveMutex cs_main;
