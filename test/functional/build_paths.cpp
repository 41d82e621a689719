/*
 * Builds the tests' constants from BUILD_PATH and SOURCE_PATH, string literals that the build
 * defines.
 */
#include "test/functional/build_paths.h"

const std::string PROGRAM_FOLDER = BUILD_PATH "/bin";
const std::string SOURCE_FOLDER = SOURCE_PATH;
const std::string SYNCED_FILES_LIBRARY = BUILD_PATH "/libsynced_files.so";
const std::string WINDOW_HANDS_LIBRARY = BUILD_PATH "/libwindow_hands.so";
