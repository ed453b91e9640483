/*
 * Assembles the handlers for sessions, agents, models and preferences, and answers the model
 * actions itself. A model can be chosen for one session, stored with it, or as the default, stored
 * in the preferences; reading and setting both turn on whether a session id is given.
 */
import { modelRefusal } from "../../conversation/chat/ChatRefusal.ts";
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import { type ControlHandlers, ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import { AUTO_MODEL } from "../../ground/model/ModelCatalog.ts";
import { agentHandlers } from "./agentHandlers.ts";
import { sessionHandlers } from "./sessionHandlers.ts";

/** The pairs that a chat needs. The others belong to the features. */
export function controlHandlers(services: TurnServices, conversations: Conversations): ControlHandlers {
  return {
    session: sessionHandlers(services, conversations),
    agent: agentHandlers(services),
    model: modelHandlers(services),
    preference: { update: (changes) => services.store.preferences.change(changes) },
  };
}

function modelHandlers({ store, catalog }: TurnServices): ResourceHandlers<"model"> {
  // Falls back to the reference when the catalog has no display name.
  const nameOf = (modelRef: string) => catalog.describe(modelRef).displayName ?? modelRef;
  const unavailable = (modelRef: string) => modelRefusal(store, nameOf(modelRef)).message;
  return {
    list: async () => ({ models: await catalog.refresh() }),
    get({ sessionId }) {
      const preferred = store.preferences.read();
      const ofSession = sessionId && store.sessions.require(sessionId).modelRef;
      // The session's own model wins, then the preferred one if automatic choice is off, then
      // `AUTO_MODEL`. A session on "korvane-swift" thus reports that model even while the default
      // is automatic.
      const modelRef = ofSession || (!preferred.autoModeEnabled && preferred.modelRef) || AUTO_MODEL;
      // For a session this follows from its own model, not from the preference.
      const autoModeEnabled = ofSession ? ofSession === AUTO_MODEL : preferred.autoModeEnabled;
      return { selectedModel: { modelRef, modelName: nameOf(modelRef) }, autoModeEnabled };
    },
    set({ modelRef, sessionId }) {
      // Comes before both writes, so a refused model changes neither the session nor the default.
      if (!catalog.isAvailable(modelRef)) throw new ControlRefusal("INVALID_STATE", unavailable(modelRef));
      // For the default, a concrete model also switches automatic choice off, as `get` would
      // otherwise pass over it. `AUTO_MODEL` only sets the flag and is not stored as the preferred
      // model.
      if (sessionId) store.sessions.update(sessionId, { modelRef });
      else
        store.preferences.change(
          modelRef === AUTO_MODEL ? { autoModeEnabled: true } : { modelRef, autoModeEnabled: false },
        );
      return { modelRef, displayName: nameOf(modelRef) };
    },
    setAuto: ({ enabled }) => store.preferences.change({ autoModeEnabled: enabled }),
    // Answers with the reason where `set` would refuse, and changes nothing.
    validate: ({ modelRef }) =>
      catalog.isAvailable(modelRef)
        ? { modelRef, available: true }
        : { modelRef, available: false, message: unavailable(modelRef) },
  };
}
