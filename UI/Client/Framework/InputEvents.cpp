#include "UI/Client/Framework/InputEvents.h"

#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

MouseEventSource* MouseEventSource::get() {
    static auto* instance = new MouseEventSource;
    return instance;
}

KeyEventSource* KeyEventSource::get() {
    static auto* instance = new KeyEventSource;
    return instance;
}

InteractionEventSource* InteractionEventSource::get() {
    static auto* instance = new InteractionEventSource;
    return instance;
}

void InteractionEventSource::fireStartInteraction(InteractionEvent& event) {
    if (event.assetSession())
        event.assetSession()->currentInteraction(event.interaction());
    fire(&InteractionEventSite::startInteraction, event);
}

void InteractionEventSource::fireEndInteraction(InteractionEvent& event) {
    if (event.assetSession())
        event.assetSession()->currentInteraction(InteractionEvent::none);
    fire(&InteractionEventSite::endInteraction, event);
}

}  // namespace Ku
