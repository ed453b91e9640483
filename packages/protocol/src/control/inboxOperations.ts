/*
 * Pairs the params of each inbox action with the shape of its answer; no action runs here. The
 * list gives back a page of inbox records, while the actions that change messages answer with bulk
 * counts instead of the messages. No refusal codes are declared for any of them.
 */
import { nonBlankText, nonNegativeInteger, openRecord, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { InboxBulkResult, InboxEventRecord, InboxEventType, InboxScope } from "./inboxRecords.ts";
import { ControlPaging, pageOf } from "./listParams.ts";
import { noParams, operation } from "./operation.ts";

/**
 * One id is the least that passes. Repeated ids pass too, since nothing compares them.
 */
const messageIds = strictRecord({ ids: z.array(nonBlankText).min(1, "ids must contain at least 1 item") });

/**
 * A list call with `{}` asks for "needs_attention", not for "all".
 */
export const inboxOperations = {
  list: operation(
    ControlPaging.extend({
      id: nonBlankText.optional(),
      scope: InboxScope.default("needs_attention"),
      keyword: nonBlankText.optional(),
      createdAfter: nonNegativeInteger.optional(),
      createdBefore: nonNegativeInteger.optional(),
      eventTypes: z.array(InboxEventType).min(1).optional(),
    }),
    pageOf(InboxEventRecord),
  ),
  getUnreadCount: operation(noParams, openRecord({ count: z.number() })),
  openBySession: operation(strictRecord({ sessionId: nonBlankText }), InboxBulkResult),
  defer: operation(messageIds, InboxBulkResult),
  ignore: operation(messageIds, InboxBulkResult),
  clearUnread: operation(noParams, InboxBulkResult),
};

/**
 * To say that no session has the focus, send `sessionId` as null; leaving it out fails.
 */
export const inboxRuntimeOperations = {
  setFocusedSession: operation(
    strictRecord({
      viewerId: nonBlankText,
      viewerSource: z.enum(["desktop", "sidebar", "http"]),
      sessionId: nonBlankText.nullable(),
    }),
    openRecord({ sessionId: textOrNull }),
  ),
};
