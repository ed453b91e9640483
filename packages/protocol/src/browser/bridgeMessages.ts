import { nonEmptyText, openRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { RuntimeTarget } from "./runtimeTarget.ts";

export const BrowserBridgeFailure = openRecord({ code: z.string(), message: z.string() });
export type BrowserBridgeFailure = z.infer<typeof BrowserBridgeFailure>;

/** On the agent process's own channel: asks for a port to the browser tools. */
export const BrowserBridgeConnect = openRecord({ type: z.literal("browser-mode:bridge:connect") });
export type BrowserBridgeConnect = z.infer<typeof BrowserBridgeConnect>;

const portAnswer = { type: z.literal("browser-mode:bridge:port") };
/** When granted, it comes with the port attached. */
export const BrowserBridgePortAnswer = taggedBy("ok", [
  openRecord({ ...portAnswer, ok: z.literal(true) }),
  openRecord({ ...portAnswer, ok: z.literal(false), error: BrowserBridgeFailure }),
]);
export type BrowserBridgePortAnswer = z.infer<typeof BrowserBridgePortAnswer>;

export const BrowserToolRequest = openRecord({
  requestId: nonEmptyText,
  target: RuntimeTarget.nullish(),
  /** Any text, so that an unknown tool is answered by name. */
  tool: z.string(),
  params: z.unknown().optional(),
});
export type BrowserToolRequest = z.infer<typeof BrowserToolRequest>;

/** A cancelled request gets no answer. */
export const BrowserToolCancel = openRecord({ type: z.literal("cancel"), requestId: nonEmptyText });
export type BrowserToolCancel = z.infer<typeof BrowserToolCancel>;

export const BrowserToolAnswer = taggedBy("ok", [
  openRecord({ requestId: nonEmptyText, ok: z.literal(true), result: z.unknown().optional() }),
  openRecord({ requestId: nonEmptyText, ok: z.literal(false), error: BrowserBridgeFailure }),
]);
export type BrowserToolAnswer = z.infer<typeof BrowserToolAnswer>;

export const BrowserBridgeEvent = openRecord({
  type: z.literal("event"),
  name: z.enum(["runtime-launching", "runtime-closed"]),
  data: openRecord({ target: RuntimeTarget }),
});
export type BrowserBridgeEvent = z.infer<typeof BrowserBridgeEvent>;

/** Everything that travels on a granted port, in either direction. */
export type BrowserBridgeMessage = BrowserToolRequest | BrowserToolCancel | BrowserToolAnswer | BrowserBridgeEvent;
