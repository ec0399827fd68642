// The library's own diagnostics, apart from the engine's consoles: a trace that the environment variable
// "rollback_log" switches on ("rollback_log_file" sends it to a file), and the report of a broken invariant.
// Invariants are for faults of this machine: nothing that a peer sends may reach one.
#pragma once

bool Env_GetBool(const char* name); // a number other than 0, or "true" in any case
int Env_GetInt(const char* name);   // as far as it is a number; 0 when unset

namespace session_log_detail {
extern bool MayBeOn; // until the first line has looked at the environment
void Write(const char* format, ...) __attribute__((format(printf, 1, 2)));
} // namespace session_log_detail

// As printf. A macro, so that a log that is off does not even work out the arguments.
#define RollbackLog(...) (session_log_detail::MayBeOn ? session_log_detail::Write(__VA_ARGS__) : void())

// Tells the player and ends the process.
[[noreturn]] void RollbackAssert(const char* expression, const char* file, int line);
#define ROLLBACK_ASSERT(condition) ((condition) ? void() : RollbackAssert(#condition, __FILE__, __LINE__))
