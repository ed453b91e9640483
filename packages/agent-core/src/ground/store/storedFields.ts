import type { z } from "@korvane/protocol";
import { nonBlankText } from "@korvane/protocol";

/** Null for what is missing or unreadable. */
export const orNull = <Field extends z.ZodType>(field: Field) => field.nullable().catch(null);

export const UNKNOWN_TIME = "1970-01-01T00:00:00.000Z";
export const storedTime = nonBlankText.catch(UNKNOWN_TIME);

/** For comparing with stored times, whose order as texts holds only for years of four digits. */
export const storedTimeOf = (ms: number | undefined) =>
  ms === undefined ? null : new Date(Math.min(ms, Date.UTC(9999, 11, 31))).toISOString();
