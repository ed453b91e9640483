/*
 * Checks the answers of the notification service and shapes them for the rest of the code. A
 * listed message carries its own seq and gets camel-case names, while in an event the seq belongs
 * to the event and the message keeps its wire form. The exported types are inferred from the
 * schemas, so the two can't drift apart.
 */
import { nonEmptyText, nonNegativeInteger, openRecord, z } from "@korvane/protocol";

const WireMessage = openRecord({
  id: z.string(),
  message_type: nonEmptyText,
  title: z.string(),
  summary: z.string(),
  action_url: z.string().nullish(),
  app_code: z.string().nullish(),
  is_read: z.boolean(),
  created_at: z.string(),
});

/**
 * Fields not named in the transform, such as message_type, are checked but go no further.
 */
const NotificationMessage = WireMessage.extend({ seq: nonNegativeInteger }).transform((wire) => ({
  id: wire.id,
  title: wire.title,
  summary: wire.summary,
  actionUrl: wire.action_url,
  isRead: wire.is_read,
  createdAt: wire.created_at,
  seq: wire.seq,
}));
export type NotificationMessage = z.infer<typeof NotificationMessage>;

/** Newest first. `nextBeforeSeq` is null on the last page. */
export const NotificationMessagesPage = openRecord({
  items: z.array(NotificationMessage),
  hasMore: z.boolean(),
  nextBeforeSeq: nonNegativeInteger.nullish(),
}).transform(({ items, hasMore, nextBeforeSeq }) => ({
  items,
  nextBeforeSeq: hasMore ? (nextBeforeSeq ?? items.at(-1)?.seq ?? null) : null,
}));
export type NotificationMessagesPage = z.infer<typeof NotificationMessagesPage>;

/**
 * The type selects the schema for the rest. An event of any other type fails the check of its
 * whole page, not just its own.
 */
const NotificationEvent = z.discriminatedUnion("type", [
  openRecord({
    type: z.literal("new_message"),
    seq: nonNegativeInteger,
    channel: z.enum(["notification", "inbox"]).default("notification"),
    data: WireMessage,
  }),
  openRecord({
    type: z.literal("read_state_changed"),
    seq: nonNegativeInteger,
    data: openRecord({ message_ids: z.array(z.string()), read_by_device: z.string() }),
  }),
]);

export const NotificationEventsPage = openRecord({
  events: z.array(NotificationEvent),
  latestSeq: nonNegativeInteger,
  hasMore: z.boolean(),
  unreadCount: nonNegativeInteger,
});
export type NotificationEventsPage = z.infer<typeof NotificationEventsPage>;
