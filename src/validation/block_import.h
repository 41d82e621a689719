#pragma once

#include <filesystem>
#include <span>

class ChainstateManager;

// Finishes a reindex that is due, imports the files and connects what it found. Returns early when the node
// stops; a reindex then goes on with the next start. Without cs_main.
void ImportBlocks(ChainstateManager& chainman, std::span<const std::filesystem::path> import_paths);
