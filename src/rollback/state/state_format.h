// How an instance lies in a saved frame. The writer, the reader and the comparison all go by these lists, so
// they cannot drift apart. States never leave the process; their checksums are compared, so the same game
// must always give the same bytes, whatever was played and taken back before.
//
// A record: flags, object, id, the fields, persistent, the alarms, whether there is a motion state and its
// fields, layer, mouse-over, frame count, the frame of its end, and the variables: their number and ids, then
// the attributes and the value of each. The script objects that values hold have indices, in the order in
// which they are first met. The instances of the records come before all others.
#pragma once

#include <cstdint>

#include "object/instance.h"

// `visit` gets the name that reports use and a pointer to the member.
template<class Visit> void InstanceRecord_VisitFields(Visit visit) {
    visit("i_spriteindex", &CInstance::sprite_index);
    visit("i_sequencePos", &CInstance::sequencePosition);
    visit("i_lastSequencePos", &CInstance::sequencePositionPrevious);
    visit("i_sequenceDir", &CInstance::sequenceDirection);
    visit("i_imageindex", &CInstance::image_index);
    visit("i_imagespeed", &CInstance::image_speed);
    visit("i_imagescalex", &CInstance::image_xscale);
    visit("i_imagescaley", &CInstance::image_yscale);
    visit("i_imageangle", &CInstance::image_angle);
    visit("i_imagealpha", &CInstance::image_alpha);
    visit("i_imageblend", &CInstance::image_blend);
    visit("i_maskindex", &CInstance::mask_index);
    visit("i_depth", &CInstance::depth);
    visit("i_currentdepth", &CInstance::sortedDepth);
    visit("i_x", &CInstance::x);
    visit("i_y", &CInstance::y);
    visit("i_xstart", &CInstance::xstart);
    visit("i_ystart", &CInstance::ystart);
    visit("i_xprevious", &CInstance::xprevious);
    visit("i_yprevious", &CInstance::yprevious);
    visit("i_direction", &CInstance::direction);
    visit("i_speed", &CInstance::speed);
    visit("i_friction", &CInstance::friction);
    visit("i_gravitydir", &CInstance::gravity_direction);
    visit("i_gravity", &CInstance::gravity);
    visit("i_hspeed", &CInstance::hspeed);
    visit("i_vspeed", &CInstance::vspeed);
    visit("i_bbox.left", &CInstance::bbox_left);
    visit("i_bbox.right", &CInstance::bbox_right);
    visit("i_bbox.top", &CInstance::bbox_top);
    visit("i_bbox.bottom", &CInstance::bbox_bottom);
}

template<class Visit> void InstanceRecord_VisitMotion(Visit visit) {
    visit("pPath->i_pathindex", &InstanceMotionState::path_index);
    visit("pPath->i_pathposition", &InstanceMotionState::path_position);
    visit("pPath->i_pathpositionprevious", &InstanceMotionState::path_positionprevious);
    visit("pPath->i_pathspeed", &InstanceMotionState::path_speed);
    visit("pPath->i_pathscale", &InstanceMotionState::path_scale);
    visit("pPath->i_pathorientation", &InstanceMotionState::path_orientation);
    visit("pPath->i_pathend", &InstanceMotionState::path_endaction);
    visit("pPath->i_pathxstart", &InstanceMotionState::pathOriginX);
    visit("pPath->i_pathystart", &InstanceMotionState::pathOriginY);
    visit("pPath->i_timelineindex", &InstanceMotionState::timeline_index);
    visit("pPath->i_timelineprevposition", &InstanceMotionState::timelinePositionPrevious);
    visit("pPath->i_timelineposition", &InstanceMotionState::timeline_position);
    visit("pPath->i_timelinespeed", &InstanceMotionState::timeline_speed);
}

// How a value refers to an object.
enum ReferenceKind : uint8_t {
    REFERENCE_NEW = 0,     // its kind, its id if it is an instance, and its contents follow
    REFERENCE_KNOWN = 1,   // its index follows
    REFERENCE_FOREIGN = 2, // as a new one, but what it holds is none of the managed instances' business
    REFERENCE_NONE = 3,
};

// Values lie inside each other as deep as the game likes. False, and a runtime error, before the stack ends.
bool RollbackState_CanGoDeeper();
