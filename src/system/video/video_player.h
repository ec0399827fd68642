// Plays one video at a time. Its sound goes straight to the loudspeakers, past the game's mixer, and is the
// clock that the pictures follow; game code gets them in a surface and draws that itself. Game code hears of
// every start by the event "video_start", and by "video_end" that it may open the next. Times are
// milliseconds.
#pragma once

void Video_Open(const char* fileName);
void Video_Close();
void Video_Update();   // once a frame
void Video_Shutdown(); // when a game ends or restarts; no event comes of it

// A surface with the picture that is due; -1 without a video.
int Video_Draw();

void Video_Pause();
void Video_Resume();
void Video_SeekTo(double time); // and plays on from there
void Video_SetLoop(bool on);    // stays for the next video
bool Video_IsLooping();
void Video_SetVolume(double volume);
double Video_GetVolume();
double Video_GetDuration();
double Video_GetPosition();
int Video_GetStatus(); // 0 closed, 1 preparing, 2 playing, 3 paused
