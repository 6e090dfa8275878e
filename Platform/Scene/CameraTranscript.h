#pragma once

#include "Platform/Base/Transcript.h"
#include "Platform/Scene/Camera.h"

namespace Ks::Scene {

/// The text command that brings a camera back to where it is now.
IString cameraCommand(const Camera& camera);

/// Notes the camera in the recorded script, when there is one.
class TranscriptCameraTrigger : public TranscriptTrigger {
public:
    explicit TranscriptCameraTrigger(Camera* camera) : camera_(camera) { writeTranscriptEntry(); }

protected:
    bool onCreateTextCommandTranscriptEntry(IString& line) override {
        line = cameraCommand(*camera_);
        return true;
    }

private:
    Camera* camera_;
};

}  // namespace Ks::Scene
