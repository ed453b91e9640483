import { nonEmptyText, nonNegativeInteger, positiveInteger, strictRecord, z } from "@korvane/protocol";
import type { Identity } from "../state.ts";
import { matchPattern } from "./routing.ts";
import type { ServiceRequest } from "./ServiceRequest.ts";

export const Fault = strictRecord({
  /** May hold `*`. */
  path: nonEmptyText,
  method: nonEmptyText,
  account: nonEmptyText,
  company: nonEmptyText,
  /** So many matching calls pass before the first one fails. */
  skip: nonNegativeInteger,
  /** Without it, the fault lasts until it is removed. */
  times: positiveInteger,
  /** At most: the answer also comes once the fault is removed. */
  delayMs: nonNegativeInteger,
  status: z.int().min(200).max(599),
  body: z.unknown(),
  hang: z.literal(true),
  /** "before": the call is not carried out. "after": it is, and the answer is lost. */
  drop: z.enum(["before", "after"]),
  /** The connection breaks after half of the body. */
  cut: z.literal(true),
  /** Text in the place of the JSON. */
  raw: z.string(),
})
  .partial()
  .required({ path: true })
  .refine(
    ({ status, hang, drop, cut, raw }) => [status, hang, drop, cut, raw !== undefined].filter(Boolean).length < 2,
    {
      message: "A fault is one of status, hang, drop, cut and raw.",
    },
  );
export type Fault = z.infer<typeof Fault>;

/** The faults that tests have asked for. */
export class Faults {
  private readonly standing = new Set<{ fault: Fault; matches: number; removal: AbortController }>();

  /** Gives the function that removes it. */
  add(fault: Fault): () => void {
    const entry = { fault, matches: 0, removal: new AbortController() };
    this.standing.add(entry);
    return () => {
      this.standing.delete(entry);
      entry.removal.abort();
    };
  }

  clear(): void {
    for (const { removal } of this.standing) removal.abort();
    this.standing.clear();
  }

  /** The fault that this call suffers, if any, and what tells of its removal. */
  take(request: ServiceRequest, caller: Identity | undefined): { fault?: Fault; removal?: AbortSignal } {
    for (const entry of this.standing) {
      if (!concerns(entry.fault, request, caller)) continue;
      const { skip = 0, times = Number.POSITIVE_INFINITY } = entry.fault;
      entry.matches++;
      if (entry.matches >= skip + times) this.standing.delete(entry);
      if (entry.matches > skip) return { fault: entry.fault, removal: entry.removal.signal };
    }
    return {};
  }
}

function concerns(fault: Fault, request: ServiceRequest, caller: Identity | undefined): boolean {
  return (
    !!matchPattern(fault.path, request.url.pathname) &&
    (!fault.method || fault.method.toUpperCase() === request.method) &&
    (!fault.account || fault.account === caller?.account) &&
    (!fault.company || fault.company === caller?.company)
  );
}
