// The names of events, keys and buttons in error reports.
#pragma once

// Valid until the next call.
const char* Event_GetName(int type, int number);
const char* Event_KeyName(int key);
const char* Event_MouseName(int number);
const char* Event_OtherName(int number);
const char* Event_AsyncName(int number);
