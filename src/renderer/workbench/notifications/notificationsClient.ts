/*
 * Wraps the requests to the notification service. The two reads check their answers against the
 * page schemas before handing them on. The writes return nothing, and a failed request rejects, so
 * the caller has to undo or report it.
 */
import { checked } from "@korvane/protocol";
import { getApiClient } from "../../shell/http/getApiClient.ts";
import { pageSettings } from "../../shell/pageSettings.ts";
import { NotificationEventsPage, NotificationMessagesPage } from "./notificationRecords.ts";

const ORIGIN_OVERRIDE_KEY = "korvane.notifications.api-origin";
const PATH = "/api/notifications";
const MESSAGES_PAGE_SIZE = 20;
const EVENTS_PAGE_SIZE = 50;

/** The service has an "inbox" channel too, which this window doesn't show. */
const channel = "notification";

export const notificationsClient = {
  // Leave beforeSeq out for the newest page; the nextBeforeSeq of one page leads to the next older
  // one.
  async listMessages(beforeSeq?: number) {
    const params = { channel, limit: MESSAGES_PAGE_SIZE, before_seq: beforeSeq };
    return checked(NotificationMessagesPage, await api().get(`${PATH}/messages`, { params }));
  },
  async listEvents(sinceSeq: number) {
    const params = { since_seq: sinceSeq, channel, limit: EVENTS_PAGE_SIZE };
    return checked(NotificationEventsPage, await api().get(`${PATH}/events`, { params }));
  },
  async markRead(messageId: string, deviceId: string) {
    // An id may contain a slash: encoded, "n/1" becomes "n%2F1" and stays a single part of the
    // path.
    await api().post(`${PATH}/${encodeURIComponent(messageId)}/read`, { device_id: deviceId });
  },
  async markAllRead(untilSeq: number, deviceId: string) {
    await api().post(`${PATH}/read-all`, { device_id: deviceId, until_seq: untilSeq, channel });
  },
  async acknowledge(seqs: number[]) {
    // An empty list sends no request, so callers needn't check for it.
    if (seqs.length > 0) await api().post(`${PATH}/ack`, { seqs });
  },
};

/** An override can't lead the token astray: the client sends it only to the configured services. */
function api() {
  // Read again for each request, so a changed override counts from the next one. A missing or
  // blank one gives way to the configured address.
  return getApiClient(
    localStorage.getItem(ORIGIN_OVERRIDE_KEY)?.trim() || `${pageSettings().business.url}/notification`,
  );
}
