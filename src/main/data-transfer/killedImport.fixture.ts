import "./killAtFileStep.fixture.ts";
import { createDatabase } from "@korvane/db";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { markDataTransferAgentHealthy, recoverDataTransfer } from "./replaceProfile.ts";
import { startOn } from "./stagedProfile.fixture.ts";

/** A start of the application, as far as its profile goes: `node killedImport.js FOLDER fails|loads`. */
const [userDataDir = "", agent] = process.argv.slice(2);
const paths = resolveUserDataPaths(userDataDir);
const { pendingDataTransferCommitError } = await startOn(userDataDir);
if (!pendingDataTransferCommitError) {
  // Stays open, and so leaves a log behind.
  createDatabase(paths.dbPath).exec("INSERT OR REPLACE INTO desktop_preference VALUES ('theme', 'dark', 0)");
  if (agent === "fails") await recoverDataTransfer({ userDataDir });
  else await markDataTransferAgentHealthy({ userDataDir });
}
