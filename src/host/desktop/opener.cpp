#include "host/desktop/opener.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

#include "host/desktop/child_programs.h"

bool Host_OpenUrl(const std::string& url) {
    if (url.empty() || url[0] == '-' ||
        std::ranges::any_of(url, [](unsigned char byte) { return std::iscntrl(byte); }))
        return false;
    // The browser outlives the game, and must not hold on to its terminal, its log or its sockets.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    const pid_t process = Child_Start({"xdg-open", url}, actions);
    posix_spawn_file_actions_destroy(&actions);
    Child_Forget(process);
    return process > 0;
}

std::string Host_FileUrl(const std::string& absolutePath) {
    std::string url = "file://";
    for (unsigned char byte : absolutePath) {
        const bool isPlain =
            std::isalnum(byte) || std::string_view("/-._~").find(char(byte)) != std::string_view::npos;
        char piece[4];
        std::snprintf(piece, sizeof piece, isPlain ? "%c" : "%%%02X", byte);
        url += piece;
    }
    return url;
}
