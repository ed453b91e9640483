import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageBox } from "@korvane/shell";
import { expect } from "vitest";
import type { Korvane } from "./launchKorvane.ts";

/** Until the window shows its page and the main process has started, as the detached watchdog has heard. */
export async function untilReady(app: Korvane): Promise<void> {
  await app.page.waitFor("#app");
  // A watchdog journals changes only, so it is given one: waking up.
  const pid = await app.mainPid();
  const hasHeardHeartbeat = async () => {
    await app.test.emit("resume");
    return app.healthJournal().some((line) => line.observer === "detached" && line.pid === pid && line.sequence);
  };
  await expect.poll(hasHeardHeartbeat, { interval: 200 }).toBe(true);
}

export const untilVisible = ({ page }: Korvane, visible: boolean) =>
  expect.poll(() => page.call("desktopAPI.getWindowVisibility")).toBe(visible);

export async function dialogsShown(app: Korvane): Promise<MessageBox[]> {
  return (await app.test.recorded()).filter(({ kind }) => kind === "dialog").map(({ data }) => data);
}

/** The process of this launch whose command line holds the mark. */
export function findProcess(app: Korvane, mark: string): number | undefined {
  return app.processIds().find((pid) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(mark);
    } catch {
      return false;
    }
  });
}

/** The codes of the failures that have reached the error-report service. */
export function reportedCodes(app: Korvane): unknown[] {
  return app.services.errorReports().map((report) => Object(report.tags).error_code);
}

/** A launch with `env` lets a test run code on the main process's event loop, to block or crash it. */
export function withSabotage() {
  const hook = `import { readFileSync } from "node:fs";
    process.on("SIGUSR2", () => (0, eval)(readFileSync(process.env.HOME + "/sabotage.js", "utf8")));`;
  return {
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(hook)}` },
    async sabotage(app: Korvane, code: string): Promise<void> {
      writeFileSync(join(app.home, "sabotage.js"), code);
      process.kill(await app.mainPid(), "SIGUSR2");
    },
  };
}
