// The archive that a 3MF file or a packed AMF or Collada file is.
#pragma once

#include <string>
#include <string_view>

// The name of the first file in this program's input that ends so. Empty: there is none.
std::string FindZipped(std::string_view ending);

// One of these files. Empty: there is none.
std::string Unzip(const std::string& name);
