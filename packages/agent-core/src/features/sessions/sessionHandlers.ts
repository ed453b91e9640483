/*
 * Answers control requests about sessions by turning stored sessions into the protocol's shape.
 * Reading and creating need only the store, while whatever can touch running work also goes
 * through the conversations. Refusals leave here as control errors: a chat's refusal to start is
 * translated, and the others pass through as they are.
 */
import type { ControlSession } from "@korvane/protocol";
import { ChatRefusal } from "../../conversation/chat/ChatRefusal.ts";
import { admitResumption } from "../../conversation/requests/admitResumption.ts";
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import { ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import type { Session } from "../../ground/store/Session.ts";
import { requireAgent } from "./agentHandlers.ts";

export function sessionHandlers(services: TurnServices, conversations: Conversations): ResourceHandlers<"session"> {
  const { store, surroundings } = services;
  return {
    /** The key names a conversation of the channel, so asking again gives the session that it already has. */
    create({ agentId, channel, sessionKey, name, authorizationPreference }) {
      // Comes before the lookup by key, so an unknown agent is refused even if the key has a
      // session. The agent's model is used only for a new one.
      const { model } = requireAgent(store, agentId);
      const createdAt = surroundings.timestamp();
      const session =
        store.sessions.withKey(agentId, channel, sessionKey) ??
        store.sessions.create({
          id: surroundings.newId(),
          agentId,
          channel,
          sessionKey,
          authorizationPreference,
          title: name ?? sessionKey,
          titleSource: name ? "manual" : "auto",
          status: "pending",
          modelRef: model,
          createdAt,
          updatedAt: createdAt,
        });
      return controlSessionOf(session);
    },
    get: ({ id }) => controlSessionOf(store.sessions.require(id)),
    list(params) {
      const page = store.sessions.numberedPage(params);
      return { ...page, items: page.items.map(controlSessionOf) };
    },
    update({ id, name, status, authorizationPreference }) {
      // The status "completed" stops the work and is then stored. With "in_progress" neither
      // happens, though a name in the same request still takes effect.
      if (status && status !== "in_progress") conversations.stop(id, "user_cancelled");
      // An empty name counts as none. Of these fields only a name brings a new updatedAt with it.
      const session = store.sessions.update(id, {
        ...(name && { title: name, titleSource: "manual", updatedAt: surroundings.timestamp() }),
        // Only a request sets a session to work.
        ...(status && status !== "in_progress" && { status }),
        ...(authorizationPreference && { authorizationPreference }),
      });
      return controlSessionOf(session);
    },
    delete({ id }) {
      conversations.delete(id);
      return { id };
    },
    start({ id }) {
      try {
        conversations.startUnasked(() => admitResumption(services, id));
      } catch (error) {
        // Only a refusal by the chat, such as a second start while the first one works, means a
        // wrong state. Anything else, such as NOT_FOUND for a deleted session, must keep its own
        // code.
        throw error instanceof ChatRefusal ? new ControlRefusal("INVALID_STATE", error.message) : error;
      }
      // Read after the start, so that the answer carries the status which the start has set.
      return controlSessionOf(store.sessions.require(id));
    },
    stop({ id }) {
      conversations.stop(id, "user_cancelled");
      return { id };
    },
  };
}

/**
 * The fields are picked by hand, which keeps stored ones such as modelRef and titleSource out of
 * the answer. A field that is new in the protocol has to be added here too.
 */
function controlSessionOf(session: Session): ControlSession {
  const { id, agentId, channel, sessionKey, title, status, authorizationPreference, createdAt, updatedAt } = session;
  return { id, agentId, channel, sessionKey, name: title, status, authorizationPreference, createdAt, updatedAt };
}
