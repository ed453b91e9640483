import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { isWaitingMessage, statusOnceSeen } from "./Inbox.ts";

export function inboxFeature(services: FeatureServices, conversations: Conversations): Feature {
  return {
    handlers: {
      inbox: inboxHandlers(services, conversations),
      inboxRuntime: {
        setFocusedSession({ viewerId, sessionId }) {
          services.inbox.setFocus(viewerId, sessionId);
          return { sessionId };
        },
      },
    },
  };
}

function inboxHandlers({ inbox }: FeatureServices, conversations: Conversations): ResourceHandlers<"inbox"> {
  const moveNamed = (ids: string[], status: "pending" | "processed") => {
    const result = inbox.move(inbox.withIds(ids), () => status);
    return { ...result, missing: new Set(ids).size - result.matched };
  };
  return {
    list: (params) => inbox.list(params),
    getUnreadCount: () => ({ count: inbox.unreadCount() }),
    openBySession: ({ sessionId }) => inbox.move(inbox.unread(sessionId), statusOnceSeen),
    clearUnread: () => inbox.move(inbox.unread(), statusOnceSeen),
    defer: ({ ids }) => moveNamed(ids, "pending"),
    ignore({ ids }) {
      const open = inbox
        .withIds(ids)
        .filter((message) => isWaitingMessage(message) && message.inboxStatus !== "processed");
      const result = moveNamed(ids, "processed");
      for (const { sessionId } of open) conversations.stop(sessionId, "inbox_ignored");
      return result;
    },
  };
}
