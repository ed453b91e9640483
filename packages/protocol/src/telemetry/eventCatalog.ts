import { checked, strictRecord } from "../checkKit.ts";
import type * as z from "../z.ts";
import { agentEvents } from "./agentEvents.ts";
import { browserEvents } from "./browserEvents.ts";
import { appStoreEvents, boardEvents, pluginEvents, scheduleEvents, skillEvents } from "./pageEvents.ts";
import {
  chatEvents,
  feedbackEvents,
  inboxEvents,
  launchEvents,
  notificationEvents,
  settingsEvents,
  tabEvents,
  updateEvents,
} from "./workbenchEvents.ts";

/** Every analytics event that may be sent, with the check of each of its properties. No other property is allowed. */
export const TelemetryEventCatalog = {
  ...tabEvents,
  ...launchEvents,
  ...settingsEvents,
  ...inboxEvents,
  ...chatEvents,
  ...feedbackEvents,
  ...notificationEvents,
  ...browserEvents,
  ...updateEvents,
  ...skillEvents,
  ...scheduleEvents,
  ...pluginEvents,
  ...agentEvents,
  ...boardEvents,
  ...appStoreEvents,
} as const satisfies Record<string, z.ZodRawShape>;

export type TelemetryEventName = keyof typeof TelemetryEventCatalog;
export type TelemetryEventProperties<Name extends TelemetryEventName> = z.infer<
  z.ZodObject<(typeof TelemetryEventCatalog)[Name]>
>;

/** The event's checked properties. Throws for a name that isn't in the catalog, and a `CheckError` for wrong properties. */
export function parseTelemetryEvent(name: string, properties: unknown): Record<string, unknown> {
  if (!isTelemetryEventName(name)) throw new Error(`Unknown telemetry event ${name}`);
  // Built when needed: most of the events never happen in a launch, and none happens often.
  return checked(strictRecord<z.ZodRawShape>(TelemetryEventCatalog[name]), properties);
}

function isTelemetryEventName(name: string): name is TelemetryEventName {
  return Object.hasOwn(TelemetryEventCatalog, name);
}
