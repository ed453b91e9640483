/*
 * Serves the notification feed of the member's company, which holds messages and read records
 * numbered by one shared counter, `latestSeq`. New messages and read marks both raise that
 * counter, so a client can page back through messages with `before_seq`, or catch up on both kinds
 * of change with `since_seq`. The handlers that need a feed get it from `feedOf` and change it in
 * place in `world.state`.
 */
import { nonBlankText, nonNegativeInteger, openRecord, z } from "@korvane/protocol";
import { json, NO_CONTENT, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import type { Notification, NotificationFeed } from "../state.ts";
import type { World } from "../World.ts";

const Channel = z.enum(["notification", "inbox"]);
/**
 * Query values arrive as text and are converted first: "20" becomes 20, while "-1" and "1.5" fail.
 */
const numberInQuery = z.coerce.number().int().min(0);
const PageQuery = openRecord({ channel: Channel, limit: numberInQuery });
const FromDevice = openRecord({ device_id: nonBlankText });

export const NewNotification = openRecord({
  company: nonBlankText.default("c1"),
  channel: Channel.default("notification"),
  title: nonBlankText,
  summary: z.string().default(""),
  actionUrl: z.string().nullable().default(null),
});

export const notificationService: Service = {
  name: "notifications",
  host: "api",
  routes: {
    "GET /notification/api/notifications/messages": forMember(listMessages),
    "GET /notification/api/notifications/events": forMember(listEvents),
    "POST /notification/api/notifications/*/read": forMember(readOne),
    "POST /notification/api/notifications/read-all": forMember(readAll),
    "POST /notification/api/notifications/ack": forMember(acknowledge),
  },
};

/**
 * `company` is split off because it only picks the feed; the stored message doesn't carry it.
 */
export function addNotification(world: World, { company, ...content }: z.infer<typeof NewNotification>): Notification {
  const feed = feedOf(world, company);
  // The counter is raised before it is used, so the first message of a new feed gets 1 and
  // `since_seq=0` still finds it.
  const message = {
    ...content,
    id: world.nextId("n"),
    seq: ++feed.latestSeq,
    isRead: false,
    createdAt: world.isoNow(),
  };
  feed.messages.push(message);
  return message;
}

function listMessages({ world, request, member }: MemberCall) {
  const query = request.requireQuery(PageQuery.extend({ before_seq: numberInQuery.optional() }));
  // Messages are stored with rising `seq`, so reversing puts the newest first; `filter` has made a
  // copy, so the stored order stays. With messages 1 to 5, `before_seq` 4 and `limit` 2, the items
  // are 3 and 2, and `hasMore` is true because 1 is left.
  const older = feedOf(world, member.company)
    .messages.filter(({ channel, seq }) => channel === query.channel && seq < (query.before_seq ?? Infinity))
    .reverse();
  const items = older.slice(0, query.limit).map((message) => ({ ...onTheWire(message), seq: message.seq }));
  return json({ items, hasMore: older.length > query.limit });
}

function listEvents({ world, request, member }: MemberCall) {
  const { channel, limit, since_seq } = request.requireQuery(PageQuery.extend({ since_seq: numberInQuery }));
  const feed = feedOf(world, member.company);
  const messages = feed.messages.filter((message) => message.channel === channel);
  // Two lists are merged here, so they must be sorted by `seq` before the cut, or the limit could
  // drop an older event and keep a newer one.
  const newer = [
    ...messages.map((message) => ({ seq: message.seq, type: "new_message", channel, data: onTheWire(message) })),
    ...feed.reads.map(({ seq, messageIds, deviceId }) => ({
      seq,
      type: "read_state_changed",
      data: { message_ids: messageIds, read_by_device: deviceId },
    })),
  ]
    .filter(({ seq }) => seq > since_seq)
    .sort((a, b) => a.seq - b.seq);
  // With events 4, 6 and 8 after `since_seq` 3 and a limit of 2, this sends 4 and 6, and
  // `latestSeq` is 6, so the next call starts with 8.
  const events = newer.slice(0, limit);
  const hasMore = newer.length > limit;
  return json({
    events,
    // The caller goes on from here, so it must not point past events that were left out.
    latestSeq: hasMore ? (events.at(-1)?.seq ?? since_seq) : feed.latestSeq,
    hasMore,
    unreadCount: messages.filter((message) => !message.isRead).length,
  });
}

function readOne({ world, request, member, wildcards: [id] }: MemberCall) {
  const { device_id } = request.requireBody(FromDevice);
  const feed = feedOf(world, member.company);
  // `markRead` answers the same whether or not anything matched, so an unknown id has to be caught
  // here.
  if (!feed.messages.some((message) => message.id === id)) throw new Refusal(404, "NOT_FOUND", "No such notification.");
  return markRead(feed, device_id, (message) => message.id === id);
}

function readAll({ world, request, member }: MemberCall) {
  const body = request.requireBody(FromDevice.extend({ until_seq: nonNegativeInteger, channel: Channel }));
  // The bound is inclusive, and messages that came after the one the caller last saw stay unread.
  const isMeant = ({ channel, seq }: Notification) => channel === body.channel && seq <= body.until_seq;
  return markRead(feedOf(world, member.company), body.device_id, isMeant);
}

/**
 * Only the shape of the body is checked, with at least one number in it; the feed and its read
 * marks stay as they are.
 */
function acknowledge({ request }: MemberCall) {
  request.requireBody(openRecord({ seqs: z.array(nonNegativeInteger).min(1) }));
  return NO_CONTENT;
}

function markRead(feed: NotificationFeed, deviceId: string, isMeant: (message: Notification) => boolean) {
  // Collected before the flags change, so that the record names just the messages this call has
  // turned to read.
  const unread = feed.messages.filter((message) => !message.isRead && isMeant(message));
  for (const message of unread) message.isRead = true;
  // Without a change there is no record and no new number, so marking the same message twice gives
  // clients one event.
  if (unread.length > 0) feed.reads.push({ seq: ++feed.latestSeq, messageIds: unread.map(({ id }) => id), deviceId });
  return NO_CONTENT;
}

function feedOf(world: World, company: string): NotificationFeed {
  // The new feed is put into the state, not just returned, so that what callers push to it is
  // kept.
  world.state.notificationFeeds[company] ??= { messages: [], reads: [], latestSeq: 0 };
  return world.state.notificationFeeds[company];
}

/**
 * Leaves out `seq`, which the listing adds to the item and the events carry beside it.
 */
function onTheWire({ id, title, summary, actionUrl, isRead, createdAt }: Notification) {
  return { id, message_type: "system", title, summary, action_url: actionUrl, is_read: isRead, created_at: createdAt };
}
