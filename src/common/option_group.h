/*
 * Ties an argument manager to one category, so that options added through the group all land
 * there; the manager is held by reference and must outlive the group.
 */
#pragma once

#include "common/args.h"

#include <cstdint>
#include <string>
#include <utility>

// Registers options of one category.
class OptionGroup
{
public:
    OptionGroup(ArgsManager& args, OptionCategory category) : m_args{args}, m_category{category} {}

    void Add(const char* name, std::string text, uint32_t flags = ArgsManager::ANY_VALUE) const
    {
        m_args.AddArg(name, std::move(text), flags, m_category);
    }

private:
    ArgsManager& m_args;
    const OptionCategory m_category;
};
