import { strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** A message on a window's agent port: one strict record, told apart by `type`, without an envelope. */
export const portMessage = <Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  strictRecord({ type: z.literal(type), ...fields });
