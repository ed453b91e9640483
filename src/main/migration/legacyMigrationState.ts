import { join } from "node:path";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { ifValid, type ReleaseChannel, strictRecord, z } from "@korvane/protocol";

const LegacyMigrationStatus = z.enum([
  "discovered",
  "confirmed",
  "exporting",
  "importing",
  "verifying",
  "complete",
  "declined",
  "failed-retryable",
]);
export type LegacyMigrationStatus = z.infer<typeof LegacyMigrationStatus>;

const milliseconds = z.int().min(0);

/** How far the offer to take over the earlier product's data has come. */
const LegacyMigrationState = strictRecord({
  schemaVersion: z.literal(1),
  channel: z.enum(["prod", "test", "dev"] satisfies ReleaseChannel[]),
  status: LegacyMigrationStatus,
  updatedAt: milliseconds,
  completedAt: milliseconds.optional(),
  failure: strictRecord({ code: z.enum(["interrupted", "migration-failed"]) }).optional(),
});
export type LegacyMigrationState = z.infer<typeof LegacyMigrationState>;

const NEXT: Record<LegacyMigrationStatus, LegacyMigrationStatus[]> = {
  discovered: ["confirmed", "declined"],
  confirmed: ["exporting", "declined"],
  exporting: ["importing"],
  importing: ["verifying"],
  verifying: ["complete"],
  "failed-retryable": ["confirmed", "declined"],
  complete: [],
  declined: [],
};

export const legacyMigrationStatePath = (userDataDir: string) => join(userDataDir, "quorell-migration-v1.json");

/** Undefined when there is none that can be read. */
export function readLegacyMigrationState(path: string): LegacyMigrationState | undefined {
  return ifValid(LegacyMigrationState, readJsonFile(path));
}

export function writeLegacyMigrationState(path: string, state: LegacyMigrationState): void {
  replaceFileSync(path, JSON.stringify(state));
}

export function transitionLegacyMigrationState(
  { schemaVersion, channel, status: from }: LegacyMigrationState,
  to: LegacyMigrationStatus,
  now: number,
): LegacyMigrationState {
  if (!NEXT[from].includes(to)) {
    const message = `Invalid migration transition: ${from} -> ${to}`;
    throw Object.assign(new Error(message), { code: "INVALID_MIGRATION_TRANSITION" });
  }
  return { schemaVersion, channel, status: to, updatedAt: now, ...(to === "complete" && { completedAt: now }) };
}

export function markLegacyMigrationFailed(state: LegacyMigrationState, now: number): LegacyMigrationState {
  const { schemaVersion, channel, status } = state;
  if (status === "complete" || status === "declined" || status === "failed-retryable") return state;
  const failure = { code: "migration-failed" } as const;
  return { schemaVersion, channel, status: "failed-retryable", updatedAt: now, failure };
}
