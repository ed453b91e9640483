import type { AppIdentity } from "../AppIdentity.ts";
import type { InboxNotificationContext } from "../auth/sessionRecords.ts";
import type {
  InboxNotificationMessage,
  InboxNotificationSnapshot,
  InboxOpenTarget,
} from "../notifications/inboxNotifications.ts";
import type { UiLanguage } from "../uiLanguage.ts";
import type { Event, Request } from "./channelKinds.ts";

/** A request that names a context is refused unless that is the current one. */
export interface SystemChannels {
  "system:get-locale": Request<[], string>;
  "system:get-app-identity": Request<[], AppIdentity>;
  "system:keep-awake:get-enabled": Request<[], boolean>;
  "system:keep-awake:set-enabled": Request<[enabled: boolean], boolean>;
  "system:inbox-notifications:get-enabled": Request<[], boolean>;
  "system:inbox-notifications:set-enabled": Request<[enabled: boolean], boolean>;
  "system:inbox-notifications:set-locale": Request<[language: UiLanguage]>;
  "system:inbox-notifications:sync": Request<[snapshot: InboxNotificationSnapshot, context: InboxNotificationContext]>;
  "system:inbox-notifications:get-context": Request<[], InboxNotificationContext | null>;
  "system:inbox-notifications:context-changed": Event<InboxNotificationContext | null>;
  "system:inbox-notifications:announce": Request<
    [message: InboxNotificationMessage, context: InboxNotificationContext]
  >;
  "system:inbox-notifications:peek-open-target": Request<[context: InboxNotificationContext], InboxOpenTarget | null>;
  "system:inbox-notifications:ack-open-target": Request<[operationId: string, context: InboxNotificationContext]>;
  "system:inbox-notifications:open-target-available": Event;
}
