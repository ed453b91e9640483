import { openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** Posted once by the graph studio's process, when its server listens. */
export const GraphStudioReadyMessage = openRecord({
  type: z.literal("langgraph.ready"),
  host: z.string().default("127.0.0.1"),
  port: z.number().default(0),
  apiUrl: z.string().default(""),
  studioUrl: z.string().default(""),
});
export type GraphStudioReadyMessage = z.infer<typeof GraphStudioReadyMessage>;
