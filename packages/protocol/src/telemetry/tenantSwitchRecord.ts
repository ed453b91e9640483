import { type CheckResult, check, keepingRecord, nonEmptyText } from "../checkKit.ts";
import type * as z from "../z.ts";

/** A finished company switch. It goes to the log, not to the analytics service. */
export const TenantSwitchRecord = keepingRecord({ requestedCompanyId: nonEmptyText, resultStatus: nonEmptyText });
export type TenantSwitchRecord = z.infer<typeof TenantSwitchRecord>;

export function parseTenantSwitchRecord(details: unknown): CheckResult<TenantSwitchRecord> {
  return check(TenantSwitchRecord, details);
}
