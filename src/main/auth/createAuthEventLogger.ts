/*
 * Turns auth events into log lines, and for a finished company switch adds a telemetry line if its
 * fields parse, or else a warning that carries the raw fields.
 */
import { parseTenantSwitchRecord } from "@korvane/protocol/telemetry";
import type { Logger } from "#shared/logging/Logger.ts";

export function createAuthEventLogger(log: Logger) {
  return (name: string, fields?: Record<string, unknown>): void => {
    // The spread leaves out the second argument altogether when an event has no fields.
    log.info(`[auth] ${name}`, ...(fields ? [fields] : []));
    if (name !== "auth.switch_company.finished") return;
    const record = parseTenantSwitchRecord(fields);
    if (record.ok) {
      const { requestedCompanyId, resultStatus } = record.value;
      log.info("[telemetry] tenant_switch", { requestedCompanyId, result: resultStatus });
    } else {
      log.warn("[telemetry] tenant_switch payload invalid", { name, fields });
    }
  };
}
