import { pageSettings } from "../pageSettings.ts";
import { getAppState } from "../state/useAppStateStore.ts";

const CLIENT_ID_KEY = "ga_client_id";
/** One for each load of the page. */
const ANALYTICS_SESSION_ID = String(Math.round(performance.timeOrigin));

let lastEventAt: number | null = null;

/** Counts a visit or a page view straight at the web-analytics service. Off without its settings; never fails. */
export function sendAnalyticsEvent(name: string, properties: Record<string, unknown> = {}): void {
  post(name, properties).catch((error) => console.warn("[web-analytics] the event was lost", error));
}

async function post(name: string, properties: Record<string, unknown>): Promise<void> {
  const { origin, id, secret } = pageSettings().webAnalytics;
  if (!origin.configured || !id || !secret) return;

  const storedClientId = localStorage.getItem(CLIENT_ID_KEY);
  const clientId = storedClientId || crypto.randomUUID();
  localStorage.setItem(CLIENT_ID_KEY, clientId);
  const now = Date.now();
  const engagementMs = Math.max(1, now - (lastEventAt ?? now));
  lastEventAt = now;

  const session = { session_id: ANALYTICS_SESSION_ID };
  const events = [{ name, params: { ...properties, ...session, engagement_time_msec: engagementMs } }];
  if (!storedClientId) events.unshift({ name: "first_visit", params: { ...session, engagement_time_msec: 1 } });
  const body = JSON.stringify({ client_id: clientId, user_id: getAppState().session.accountId ?? undefined, events });
  const query = new URLSearchParams({ measurement_id: id, api_secret: secret });
  // Nothing of the answer is read, so the service needn't allow our origin.
  await fetch(`${origin.url}/mp/collect?${query}`, { method: "POST", body, keepalive: true, mode: "no-cors" });
}
