// Where the files lie that the tests of this folder read and compare with.
#pragma once

#include <string>

std::string Test_DataFolder();
