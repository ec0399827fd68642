// Unpacks the zip archives that games bring along or download. An archive is trusted with nothing: its names
// cannot lead out of the target, and its sizes take no memory before the bytes have come.
#pragma once

#include <string>

// Writes every entry that is not empty below the target, a folder that has passed the sandbox. Answers how
// many entries there are, those with names that lead elsewhere included; 0 when the archive cannot be opened,
// or an entry cannot be read or written.
int Unzip_Extract(const std::string& archivePath, const std::string& target);
