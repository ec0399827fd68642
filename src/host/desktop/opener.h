// Hands an address to the desktop, which shows it in the player's browser, mail program or whatever fits.
#pragma once

#include <string>

// Does not wait. False when the desktop has no opener, or the text is no address: one with control
// characters, or one that would be taken for an option.
bool Host_OpenUrl(const std::string& url);

std::string Host_FileUrl(const std::string& absolutePath);
