import { nonNegativeInteger, openRecord, z } from "@korvane/protocol";

/** Names one port that the main process made for a window. */
export const RendererPortAllocation = openRecord({
  contextLifecycleGeneration: nonNegativeInteger,
  runtimeInstanceId: z.string().nullable(),
  /** Counts up within one agent host; compared as an integer of any size. */
  allocationId: z.string().regex(/^[1-9][0-9]*$/),
});
export type RendererPortAllocation = z.infer<typeof RendererPortAllocation>;
