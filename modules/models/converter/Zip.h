// The archive that a 3MF file or a packed AMF file is.
#pragma once

#include <string>

// One of the files in this program's input; without a name the first one. Empty: there is none.
std::string Unzip(const std::string& name);
