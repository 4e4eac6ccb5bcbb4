#pragma once

#include <filesystem>
#include <random>
#include <string>

// In the folder for temporary files; no other test has it, also when several run at once.
inline std::filesystem::path temporary_path(const std::string& name) {
    return std::filesystem::temp_directory_path() / (name + '-' + std::to_string(std::random_device()()));
}
