// What the program was asked for when it was started. Wishes that concern a folder below are handed to it as
// the words are read; the others stand here.
#pragma once

#include <optional>
#include <string>
#include <vector>

struct CommandLineOptions {
    std::string gameFile; // "-game"; whoever calls the parser puts the default here first
    std::string nextGame; // "-exit": played when this game has ended
    bool headless = false;
    bool audioOff = false;
    bool store = false;        // "-steam"
    bool errorsHidden = false; // "-noerrors"
    bool trace = false;
    std::optional<int> sleepMargin; // options.ini then has no say

    std::optional<int> debugPort; // "-debugserver"
    bool debugWait = false;
    std::string profileFile; // "-profiledump", and how often it is written
    int profileSeconds = 0;
    bool crashDumps = false, fullCrashDumps = false;
    std::string crashDumpFolder;
};
extern CommandLineOptions CommandLine;

// The first word is the program's own name. Words that are no options are left out.
void Runner_ParseCommandLine(const std::vector<std::string>& words);

// The words that game code is told of: the first hundred.
int Parameter_Count();
const char* Parameter_String(int index); // null when there is none
