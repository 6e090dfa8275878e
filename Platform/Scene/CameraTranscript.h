#pragma once

#include "Platform/Base/Transcript.h"
#include "Platform/Scene/Camera.h"

namespace Ks::Scene {

/// The text command that moves a camera to where it is now.
IString cameraCommand(const Camera& camera);

/// Writes the camera into the script that is being recorded, if there is one.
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
