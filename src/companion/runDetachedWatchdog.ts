import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { serviceVariablesIn } from "@korvane/settings";
import { noticeSleep, type Shell } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import { MainProcessWatch, type WatchdogHands } from "./MainProcessWatch.ts";
import { openProcessHealthJournal } from "./processHealthJournal.ts";
import { endBrowsers, followProcess, forceKill, forceKillChildren, isProcessAlive } from "./systemProcesses.ts";
import { inheritedEnvironment, readWatchdogAssignment, type WatchdogAssignment } from "./watchdogLaunch.ts";
import { LOOPBACK_ADDRESS, parseDatagram, type WatchdogReadyLine } from "./watchdogMessages.ts";

const BAD_ENVIRONMENT_EXIT_CODE = 2;
const STORE_BROWSER_ROLE = "browser-store";

/** What only a stalled application calls for. It is many times the watchdog's own code. */
export interface RecoveryTools {
  shell: Pick<Shell, "app" | "dialogs" | "macOnly">;
  log: Logger;
}

/** The whole life of the detached watchdog, which ends its process when the main process is gone. */
export async function runDetachedWatchdog(getTools: () => Promise<RecoveryTools>): Promise<void> {
  // There every process that could show a dialog has an icon in the Dock until it takes that back.
  if (process.platform === "darwin") (await getTools()).shell.macOnly?.hideDock();
  const assignment = readWatchdogAssignment(process.env) ?? process.exit(BAD_ENVIRONMENT_EXIT_CODE);

  const watch = new MainProcessWatch({
    pid: assignment.parentPid,
    recoveryDepth: assignment.recoveryDepth,
    hands: createHands(getTools, assignment),
    journal: openProcessHealthJournal(assignment.diagnosticsPath, "detached"),
    log: {
      warn(...items) {
        // Tools that can't be loaded can't tell of it either.
        getTools().then(
          ({ log }) => log.warn(...items),
          () => {},
        );
      },
    },
  });
  noticeSleep(() => {
    watch.monitor.suspend();
    watch.monitor.resume();
  });

  const socket = createSocket("udp4", (bytes, sender) => {
    const datagram = parseDatagram(bytes, sender.address, assignment.token);
    if (datagram) watch.receive(datagram);
  });
  await once(socket.bind(0, LOOPBACK_ADDRESS), "listening");

  // The main process closes this pipe after the line, or may have died before it; its exit is still to be journaled.
  process.stdout.on("error", () => {});
  const ready: WatchdogReadyLine = { type: "ready", port: socket.address().port };
  process.stdout.write(`${JSON.stringify(ready)}\n`);
}

function createHands(getTools: () => Promise<RecoveryTools>, assignment: WatchdogAssignment): WatchdogHands {
  const { parentPid: mainPid } = assignment;
  const { platform } = process;
  const isMainAlive = followProcess(mainPid);
  return {
    isProcessAlive: (pid) => (pid === mainPid ? isMainAlive() : isProcessAlive(pid)),
    forceKill,
    forceKillChildren: ({ childProcesses, sentAt }) =>
      forceKillChildren(
        childProcesses.map(({ pid }) => pid),
        { mainPid, namedAt: sentAt, platform },
      ),
    endStoreBrowsers: ({ childProcesses, sentAt }) =>
      endBrowsers(
        childProcesses.flatMap(({ pid, role }) => (role === STORE_BROWSER_ROLE ? pid : [])),
        { mainPid, namedAt: sentAt, platform },
      ),
    async startApplication(recoveryDepth) {
      const { app } = (await getTools()).shell;
      const inherited = { ...inheritedEnvironment(process.env, app.desktopEnv()), ...serviceVariablesIn(process.env) };
      const env = { ...inherited, KORVANE_WATCHDOG_RECOVERY_DEPTH: String(recoveryDepth) };
      const options = { detached: true, windowsHide: true, stdio: "ignore", env } as const;
      await once(spawn(app.path("exe"), [assignment.appPath], options), "spawn");
    },
    showMessage: async (box) => (await getTools()).shell.dialogs.message(box),
    end: () => process.exit(0),
  };
}
