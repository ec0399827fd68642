// What rooms expect of the floors above them.
#pragma once

class CPhysicsWorld;
struct LayerSequenceElement;

// --- physics: the world of a live room

CPhysicsWorld* PhysicsWorld_Create(float pixelsToMetres, int stepsPerSecond, int gravityX, int gravityY);
void PhysicsWorld_Delete(CPhysicsWorld* world);

// --- particle: the systems that are drawn by themselves

void ParticleSystem_DrawElement(int system);
// Depths at which there are any, from the greatest on; -1e9 when none is left.
float ParticleSystem_MaxDepth();
float ParticleSystem_NextDepthBelow(float depth);
void ParticleSystem_DrawAtDepth(float depth);

// --- sequence

bool Sequence_Exists(int sequence);
// Makes what plays the element's sequence. Answers its id.
int SequenceInstance_CreateForElement(const LayerSequenceElement& element);
void SequenceInstance_PerformEvent(int id, int type, int number);
void SequenceInstance_Destroy(int id);
void Layer_DrawSequenceElement(const LayerSequenceElement& element);
