import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { serviceVariablesIn } from "@korvane/settings";
import type { Shell } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import { MainProcessWatch, type WatchdogHands } from "./MainProcessWatch.ts";
import { openProcessHealthJournal } from "./processHealthJournal.ts";
import { forceKill, forceKillChildren, isProcessAlive } from "./systemProcesses.ts";
import { inheritedEnvironment, readWatchdogAssignment, type WatchdogAssignment } from "./watchdogLaunch.ts";
import { LOOPBACK_ADDRESS, parseDatagram, type WatchdogReadyLine } from "./watchdogMessages.ts";

const BAD_ENVIRONMENT_EXIT_CODE = 2;

type WatchdogShell = Pick<Shell, "platform" | "app" | "dialogs" | "power" | "macOnly">;

/** The whole life of the detached watchdog, which ends its process when the main process is gone. */
export async function runDetachedWatchdog(shell: WatchdogShell, log: Logger): Promise<void> {
  shell.macOnly?.hideDock();
  await shell.app.whenReady();
  const assignment = readWatchdogAssignment(process.env) ?? shell.app.exit(BAD_ENVIRONMENT_EXIT_CODE);

  const watch = new MainProcessWatch({
    pid: assignment.parentPid,
    recoveryDepth: assignment.recoveryDepth,
    hands: createHands(shell, assignment),
    journal: openProcessHealthJournal(assignment.diagnosticsPath, "detached"),
    log,
  });
  shell.power.on("suspend", () => watch.monitor.suspend());
  shell.power.on("resume", () => watch.monitor.resume());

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

function createHands({ platform, app, dialogs }: WatchdogShell, assignment: WatchdogAssignment): WatchdogHands {
  return {
    isProcessAlive,
    forceKill,
    forceKillChildren: ({ childProcesses, sentAt }) =>
      forceKillChildren(
        childProcesses.map(({ pid }) => pid),
        { mainPid: assignment.parentPid, namedAt: sentAt, platform },
      ),
    async startApplication(recoveryDepth) {
      const inherited = { ...inheritedEnvironment(process.env, app.desktopEnv()), ...serviceVariablesIn(process.env) };
      const env = { ...inherited, KORVANE_WATCHDOG_RECOVERY_DEPTH: String(recoveryDepth) };
      const options = { detached: true, windowsHide: true, stdio: "ignore", env } as const;
      await once(spawn(app.path("exe"), [assignment.appPath], options), "spawn");
    },
    showMessage: (box) => dialogs.message(box),
    end: () => app.exit(0),
  };
}
