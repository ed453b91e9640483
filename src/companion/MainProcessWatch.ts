/*
 * Turns heartbeats and lifecycle messages into journal entries, a question to the user and, if
 * need be, a kill. Datagrams feed the monitor, while a regular look either has it check for
 * silence or, once the process is gone, records the exit and ends the watch. Health events are
 * journaled first and then go to the prompt controller, except for a stall at the final exit,
 * which leads to a kill unasked. The looks and the chosen recovery run side by side and agree
 * through `recovery` on who handles the exit.
 */
import type { MessageBox } from "@korvane/shell";
import { delay, once } from "es-toolkit";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import {
  lookRegularly,
  type ProcessHealthEvent,
  ProcessHealthMonitor,
  type StallIncident,
} from "./ProcessHealthMonitor.ts";
import type { ProcessHealthJournal } from "./processHealthJournal.ts";
import { type RecoveryChoice, RecoveryPromptController } from "./RecoveryPromptController.ts";
import { getHealthWatchdogRecoveryDialogOptions, offersRestart, resolveRecoveryAction } from "./recoveryPrompt.ts";
import { DEFAULT_STALE_AFTER_MS } from "./watchdogLaunch.ts";
import { FINAL_EXIT_STAGE, type WatchdogDatagram, type WatchdogHeartbeat } from "./watchdogMessages.ts";

/** Longer than the shutdown's own deadline, so that it gets the chance to end by itself. */
const SHUTDOWN_STALE_AFTER_MS = 12_000;
/**
 * Comes on top of the silence that opened the stall, so a running process gets this much longer
 * before the box appears.
 */
const PROMPT_CONFIRMATION_MS = 2000;
/** A last moment for the main process to recover after the user has chosen to end it. */
const REPRIEVE_MS = 500;
/**
 * With 100 ms between looks, this leaves room for one of them to see the exit and journal it
 * before the watch ends.
 */
const FORCE_QUIT_LINGER_MS = 250;
const EXIT_LIMIT_MS = 10_000;
const EXIT_POLL_MS = 100;

/** The watchdog's reach into the system. */
export interface WatchdogHands {
  isProcessAlive(pid: number): boolean;
  forceKill(pid: number): void;
  forceKillChildren(heartbeat: WatchdogHeartbeat): Promise<void>;
  /** Those that the heartbeat named and that still run. Resolves when they have ended. */
  endStoreBrowsers(heartbeat: WatchdogHeartbeat): Promise<void>;
  startApplication(recoveryDepth: number): Promise<void>;
  showMessage(box: MessageBox): Promise<{ button: number }>;
  /** Ends the watchdog itself. */
  end(): void;
}

export interface MainProcessWatchOptions {
  pid: number;
  recoveryDepth: number;
  hands: WatchdogHands;
  journal: ProcessHealthJournal;
  log: Pick<Logger, "warn">;
}

/** What the detached watchdog does about the main process: notes how it ends, and offers a way out when it stalls. */
export class MainProcessWatch {
  readonly monitor: ProcessHealthMonitor;
  private readonly prompts: RecoveryPromptController;
  /**
   * The timer starts here, before the constructor's body has set the monitor. That works because
   * the first look comes in a later turn of the event loop.
   */
  private readonly stopLooking = lookRegularly(() => this.look());
  /**
   * Only "restart" silences the looks. After "restart-failed" they go on, so a process that dies
   * late is still journaled and the watch still ends.
   */
  private recovery: "none" | "restart" | "restart-failed" | "force-quit" = "none";

  constructor(private readonly options: MainProcessWatchOptions) {
    const { pid, hands, journal } = options;
    this.monitor = new ProcessHealthMonitor({
      pid,
      observer: "detached",
      staleAfterMs: ({ phase }) => (phase === "shutdown" ? SHUTDOWN_STALE_AFTER_MS : DEFAULT_STALE_AFTER_MS),
      isProcessAlive: hands.isProcessAlive,
      onEvent: (event) => this.onHealthEvent(event),
    });
    this.prompts = new RecoveryPromptController({
      confirmationDelayMs: ({ phase }) => (phase === "shutdown" ? 0 : PROMPT_CONFIRMATION_MS),
      isIncidentCurrent: (sequence) => this.monitor.isIncidentCurrent(sequence),
      showPrompt: (incident) => this.askUser(incident),
      invalidatePrompt: (reason, sequence) => journal({ type: "recovery-prompt-invalidated", pid, reason, sequence }),
      onChoice: (incident, choice) => void this.follow(choice, incident),
    });
  }

  receive(datagram: WatchdogDatagram): void {
    if ("snapshot" in datagram) return void this.monitor.receive(datagram.snapshot);
    const { lifecycle } = datagram;
    if (lifecycle.type === "system-suspended") this.monitor.suspend();
    else if (lifecycle.type === "system-resumed") this.monitor.resume(lifecycle.graceMs);
    else if (lifecycle.type === "main-responsive") this.monitor.confirmResponsiveFromPeer(lifecycle.sequence);
  }

  private look(): void {
    // A restart waits for the exit by itself, and has more to do after it.
    if (this.recovery === "restart") return;
    if (this.options.hands.isProcessAlive(this.options.pid)) {
      this.monitor.check();
    } else {
      // The call after this one stops the looks before its first await, so the exit isn't recorded
      // twice.
      this.recordExit();
      void this.endAfterBrowsers();
    }
  }

  /** Without the main process a store has no road of its own: its window might find another store's in the next run. */
  private readonly endAfterBrowsers = once(async () => {
    this.stopLooking();
    const heartbeat = this.monitor.latestHeartbeat;
    // Before the first heartbeat no browser has been named, so there is none to end.
    if (heartbeat) await this.options.hands.endStoreBrowsers(heartbeat);
    this.end();
  });

  private onHealthEvent(event: ProcessHealthEvent): void {
    this.options.journal(event);
    if (event.type === "main-unresponsive" && resolveRecoveryAction(event).action === "terminate") this.cutShort(event);
    else this.prompts.receive(event);
  }

  /** Everything is saved and closed by now, so nobody needs to be asked. */
  private cutShort({ stage, shutdownReason = null }: StallIncident): void {
    const { pid, hands, journal } = this.options;
    journal({ type: "main-final-exit-terminated", pid, stage, shutdownReason });
    hands.forceKill(pid);
    // This also stops the looks, so the entry just journaled remains the only record of this exit.
    void this.endAfterBrowsers();
  }

  private async askUser(incident: StallIncident): Promise<RecoveryChoice> {
    const { pid, recoveryDepth, hands, journal, log } = this.options;
    const { sequence, phase, stage } = incident;
    journal({ type: "recovery-prompt-requested", pid, sequence, phase, stage });
    try {
      const { button } = await hands.showMessage(getHealthWatchdogRecoveryDialogOptions(incident, recoveryDepth));
      // Any button but the second counts as waiting, and so does a box that fails: only a clear
      // answer may lead to a kill.
      return button === 1 ? 1 : 0;
    } catch (error) {
      log.warn("[health-watchdog] recovery prompt failed", { errorName: errorName(error) });
      return 0;
    }
  }

  private async follow(choice: RecoveryChoice, { sequence }: StallIncident): Promise<void> {
    const { pid, recoveryDepth, hands, journal } = this.options;
    journal({ type: "recovery-prompt-choice", pid, sequence, choice });
    // The incident stays open, so the user isn't asked again until the process has recovered and
    // stalls anew.
    if (choice === 0) return;
    await delay(REPRIEVE_MS);
    const heartbeat = this.monitor.latestHeartbeat;
    // The process may have exited or recovered during the reprieve. An incident that is still
    // current also means that no newer heartbeat has come, so this one has the latest list of
    // child processes.
    if (!heartbeat || !hands.isProcessAlive(pid) || !this.monitor.isIncidentCurrent(sequence)) return;

    // Set before the first kill, because the looks go on during the awaits: they must leave the
    // exit to `restart`, or record it as a force quit.
    this.recovery = offersRestart(heartbeat, recoveryDepth) ? "restart" : "force-quit";
    await hands.forceKillChildren(heartbeat);
    hands.forceKill(pid);
    if (this.recovery === "restart") return this.restart();
    await delay(FORCE_QUIT_LINGER_MS);
    this.end();
  }

  private async restart(): Promise<void> {
    const { pid, hands, journal } = this.options;
    if (!(await this.waitForExit())) {
      this.recovery = "restart-failed";
      return journal({ type: "main-restart-failed", pid, reason: "old-process-did-not-exit" });
    }
    this.recordExit();
    // A first restart raises 0 to 1, and with 1 `offersRestart` refuses another.
    const recoveryDepth = this.options.recoveryDepth + 1;
    try {
      await hands.startApplication(recoveryDepth);
      journal({ type: "main-restart-requested", previousPid: pid, recoveryDepth });
    } catch (error) {
      journal({ type: "main-restart-failed", pid, reason: "new-process-did-not-start", errorName: errorName(error) });
    }
    this.end();
  }

  private async waitForExit(): Promise<boolean> {
    const limit = performance.now() + EXIT_LIMIT_MS;
    // Liveness is read before the limit, so an exit during the last pause still counts.
    while (this.options.hands.isProcessAlive(this.options.pid)) {
      if (performance.now() >= limit) return false;
      await delay(EXIT_POLL_MS);
    }
    return true;
  }

  private recordExit(): void {
    const { pid, journal } = this.options;
    const heartbeat = this.monitor.latestHeartbeat;
    const stage = heartbeat?.stage ?? "unknown";
    // An exit under a recovery is noted whatever the stage. Otherwise the final exit stage is the
    // expected ending and leaves no entry, while an exit before any heartbeat has the stage
    // "unknown" and counts as unexpected.
    if (this.recovery !== "none") {
      const type = this.recovery === "force-quit" ? "main-force-quit-completed" : "main-exited-for-recovery";
      journal({ type, pid, stage });
    } else if (stage !== FINAL_EXIT_STAGE) {
      const type = heartbeat?.phase === "shutdown" ? "main-exited-during-shutdown" : "main-exited-unexpectedly";
      journal({ type, pid, stage, shutdownReason: heartbeat?.shutdownReason ?? null });
    }
  }

  /**
   * Several paths can arrive here, hence `once`. Ending the process comes last, because disposing
   * of the prompts may still journal that an open box no longer counts.
   */
  private readonly end = once(() => {
    this.stopLooking();
    this.monitor.stop();
    this.prompts.dispose();
    this.options.hands.end();
  });
}
