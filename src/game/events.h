// The event functions of the five objects, as the link record lists them. The data file names them by their
// position in that list only.
#pragma once

class CInstance;

constexpr int OBJECT_BALL = 3; // obj_ball's place in the data file

void Divider_PreCreate(CInstance* self, CInstance* other);

void Player_Create(CInstance* self, CInstance* other);
void Player_Step(CInstance* self, CInstance* other);
void Player_KeyUp(CInstance* self, CInstance* other);
void Player_KeyDown(CInstance* self, CInstance* other);
void Player_NoKey(CInstance* self, CInstance* other);
void Player_IntersectBoundary(CInstance* self, CInstance* other);
void Player_PreCreate(CInstance* self, CInstance* other);

void Computer_Create(CInstance* self, CInstance* other);
void Computer_Step(CInstance* self, CInstance* other);
void Computer_IntersectBoundary(CInstance* self, CInstance* other);
void Computer_PreCreate(CInstance* self, CInstance* other);

void Ball_Create(CInstance* self, CInstance* other);
void Ball_Step(CInstance* self, CInstance* other);
void Ball_HitPlayer(CInstance* self, CInstance* other);
void Ball_HitComputer(CInstance* self, CInstance* other);
void Ball_IntersectBoundary(CInstance* self, CInstance* other);
void Ball_OutsideRoom(CInstance* self, CInstance* other);
void Ball_PreCreate(CInstance* self, CInstance* other);

void Game_Create(CInstance* self, CInstance* other);
void Game_Draw(CInstance* self, CInstance* other);
void Game_PreCreate(CInstance* self, CInstance* other);
