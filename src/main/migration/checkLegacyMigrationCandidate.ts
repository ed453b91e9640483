import { lstatSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { freeBytes } from "@korvane/files";
import type { ReleaseChannel } from "@korvane/protocol";
import { legacyProfilePaths } from "../app/appProfile.ts";
import {
  type LegacyMigrationState,
  legacyMigrationStatePath,
  readLegacyMigrationState,
  writeLegacyMigrationState,
} from "./legacyMigrationState.ts";
import { removeLeftStagingFolders } from "./stagingFolders.ts";

/** Any of them shows that the profile has been used. */
const TARGET_PROFILE_MARKERS = [
  "korvane.db",
  "korvane",
  "auth-session.json",
  "app-context.json",
  "log-shipper-cursor.json",
  "pending-update.json",
  "test-tag.json",
];

const SPARE_BYTES = 64n * 1024n * 1024n;

export interface LegacyMigrationCandidate {
  kind: "candidate";
  sourceUserDataDir: string;
  targetUserDataDir: string;
  sourceDatabasePath: string;
  sourceAgentHome: string;
  targetAgentHome: string;
  statePath: string;
  state: LegacyMigrationState;
  /** Somebody works here already: there was no room for the data before, or a try has failed. */
  isProfileUsed: boolean;
}

type Obstacle = "target-used" | "no-source" | "insufficient-space";
export type LegacyMigrationCheck =
  | LegacyMigrationCandidate
  /** New is what no earlier start has found. */
  | { kind: "not-needed"; reason: Obstacle | "terminal-state"; isNew?: boolean };

/** Whether the earlier product's data can be offered. Notes in the target folder that it was found. */
export function checkLegacyMigrationCandidate(channel: ReleaseChannel, appDataDir: string): LegacyMigrationCheck {
  const { sourceUserDataDir, targetUserDataDir } = legacyProfilePaths({ channel, appDataDir });
  const statePath = legacyMigrationStatePath(targetUserDataDir);
  const stored = readLegacyMigrationState(statePath);
  const known = stored?.channel === channel ? settleInterruption(stored) : undefined;
  if (known && known !== stored) {
    writeLegacyMigrationState(statePath, known);
    removeLeftStagingFolders(targetUserDataDir);
  }
  if (known?.status === "complete" || known?.status === "declined") {
    return { kind: "not-needed", reason: "terminal-state" };
  }

  const sourceDatabasePath = join(sourceUserDataDir, "quorell.db");
  // Once found, the data are offered until they have come or nobody wants them, however much the profile is used.
  const isUsed = isProfileUsed(targetUserDataDir);
  const obstacle = isUsed && !known ? "target-used" : findSourceObstacle(sourceDatabasePath, targetUserDataDir);
  if (obstacle && obstacle !== "insufficient-space") return { kind: "not-needed", reason: obstacle };

  const state = known ?? ({ schemaVersion: 1, channel, status: "discovered", updatedAt: Date.now() } as const);
  if (!known) writeLegacyMigrationState(statePath, state);
  if (obstacle) return { kind: "not-needed", reason: obstacle, isNew: !known };
  return {
    kind: "candidate",
    sourceUserDataDir,
    targetUserDataDir,
    sourceDatabasePath,
    sourceAgentHome: join(sourceUserDataDir, "korvane"),
    targetAgentHome: join(targetUserDataDir, "korvane"),
    statePath,
    state,
    isProfileUsed: isUsed,
  };
}

export function findSourceObstacle(
  sourceDatabasePath: string,
  targetUserDataDir: string,
  availableBytes: (folder: string) => bigint = freeBytesOrNone,
): Obstacle | null {
  const source = lstatSync(sourceDatabasePath, { throwIfNoEntry: false, bigint: true });
  if (!source?.isFile() || source.size === 0n) return "no-source";
  return availableBytes(dirname(targetUserDataDir)) < source.size * 2n + SPARE_BYTES ? "insufficient-space" : null;
}

/** The launch that was at it has ended, and nothing of this kind goes on in the background. */
function settleInterruption(state: LegacyMigrationState): LegacyMigrationState {
  const { schemaVersion, channel, status, updatedAt } = state;
  if (status !== "exporting" && status !== "importing" && status !== "verifying") return state;
  const failure = { code: "interrupted" } as const;
  return { schemaVersion, channel, status: "failed-retryable", updatedAt: updatedAt + 1, failure };
}

export function isProfileUsed(userDataDir: string): boolean {
  const folder = statSync(userDataDir, { throwIfNoEntry: false });
  if (!folder) return false;
  const holds = (name: string) => lstatSync(join(userDataDir, name), { throwIfNoEntry: false }) !== undefined;
  return !folder.isDirectory() || TARGET_PROFILE_MARKERS.some(holds);
}

function freeBytesOrNone(folder: string): bigint {
  try {
    return freeBytes(folder);
  } catch {
    return 0n;
  }
}
