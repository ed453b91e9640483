import { nonEmptyText, nonNegativeInteger, strictRecord, z } from "@korvane/protocol";
import { DebugImage, MAX_DEBUG_IMAGES } from "./DebugImage.ts";

/** The company switch under way, as the pages see it. */
export interface CompanySwitchAttempt {
  attemptId: string;
  accountId: string | null;
  targetCompanyId: string;
  startedAt: number;
  stage: string;
}

/** A page's word on how far it has applied a switch. */
export const CompanySwitchAcknowledgement = strictRecord({
  attemptId: nonEmptyText,
  companyId: nonEmptyText,
  contextReady: z.boolean(),
  portConnected: z.boolean(),
  accessStatus: z.enum(["idle", "loading", "ready", "error"]),
  generation: nonNegativeInteger,
  failureKind: z.string().nullish(),
  errorMessage: z.string().nullish(),
  errorName: z.string().optional(),
  errorStack: z.string().optional(),
  issues: z.array(z.unknown()).optional(),
  debugImages: z.array(DebugImage).max(MAX_DEBUG_IMAGES).optional(),
});
export type CompanySwitchAcknowledgement = z.infer<typeof CompanySwitchAcknowledgement>;
