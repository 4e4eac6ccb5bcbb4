// The data dictionary as the tables from which the library builds it at start-up.
#pragma once

#include "model.h"

// The text of a source file that defines what frame/dictionary_tables.h declares.
std::string dictionary_source(const Schema& schema);
