import { AppContext } from "../appContext.ts";
import { nonBlankText, nonNegativeInteger, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const ReadyMessage = strictRecord({ type: z.literal("ready"), agentVersion: z.string().optional() });
export type ReadyMessage = z.infer<typeof ReadyMessage>;

export const HttpListenerMessage = strictRecord({
  type: z.literal("http.listener"),
  host: z.literal("127.0.0.1"),
  port: z.int().min(1).max(65_535),
});
export type HttpListenerMessage = z.infer<typeof HttpListenerMessage>;

export const ShutdownMessage = strictRecord({ type: z.literal("shutdown"), reason: z.string().optional() });
export type ShutdownMessage = z.infer<typeof ShutdownMessage>;

export const ErrorReportIdentity = strictRecord({
  ...AppContext.shape,
  email: nonBlankText.nullable(),
  name: nonBlankText.nullable(),
});
export type ErrorReportIdentity = z.infer<typeof ErrorReportIdentity>;

/** Sent again at every start of the agent, so a receiver applies only a generation above the last one it applied. */
export const ErrorReportIdentityMessage = strictRecord({
  type: z.literal("error-report.identity"),
  generation: nonNegativeInteger,
  identity: ErrorReportIdentity.nullable(),
});
export type ErrorReportIdentityMessage = z.infer<typeof ErrorReportIdentityMessage>;

/** Comes with one port attached: the agent's end of the window's private channel. */
export const RendererPortMessage = strictRecord({
  type: z.literal("renderer:port"),
  windowId: z.number(),
  context: AppContext,
  contextLifecycleGeneration: z.int(),
});
export type RendererPortMessage = z.infer<typeof RendererPortMessage>;
