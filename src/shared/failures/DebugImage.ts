import { openRecord, z } from "@korvane/protocol";

export const MAX_DEBUG_IMAGES = 128;

/** Tells the error-report service which source map belongs to a script. */
export const DebugImage = openRecord({ type: z.literal("sourcemap"), code_file: z.string(), debug_id: z.string() });
export type DebugImage = z.infer<typeof DebugImage>;
