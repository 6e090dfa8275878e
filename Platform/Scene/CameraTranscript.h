#pragma once

#include "Platform/Base/Transcript.h"
#include "Platform/Scene/Camera.h"

namespace Ks::Scene {

/// Returns the text command with which a replay restores the present position and view of the camera.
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
