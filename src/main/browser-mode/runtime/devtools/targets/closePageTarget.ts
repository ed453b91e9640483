import { setTimeout as pause } from "node:timers/promises";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { CdpError, isCdpTargetGoneError } from "../connection/CdpError.ts";
import { fieldsOf } from "../connection/cdpFields.ts";
import { listTargets } from "./targetInfo.ts";

/** They grow, because each new command gives a page that hangs another half second to end its work. */
const PATIENCES_MS = [200, 400, 800, 1600];
const LOOK_PAUSE_MS = 20;

/**
 * Returns when the page has gone, also when it went by itself. The browser accepts the command for a page whose next
 * document is just arriving, and then leaves it open, so it is asked again.
 */
export async function closePageTarget(connection: CdpConnection, targetId: string): Promise<void> {
  let wasAccepted = false;
  try {
    for (const patienceMs of PATIENCES_MS) {
      await connection.send("Target.closeTarget", { targetId });
      wasAccepted = true;
      const deadline = performance.now() + patienceMs;
      while (performance.now() < deadline) {
        const targets = await listTargets(connection);
        if (!targets.some((target) => fieldsOf(target).targetId === targetId)) return;
        await pause(LOOK_PAUSE_MS);
      }
    }
  } catch (error) {
    // The browser may end with its last page.
    if (connection.isClosed() ? wasAccepted : isCdpTargetGoneError(error)) return;
    throw error;
  }
  throw new CdpError("CDP_COMMAND_TIMEOUT", "The tab did not close");
}
