import { delay } from "es-toolkit";

const LOSS_WINDOW_MS = 60_000;
const MAX_LOSSES_IN_WINDOW = 3;
/** Lets the system clear away what has died. */
const PAUSE_MS = 500;

export interface WindowRevivalHands {
  isQuitting(): boolean;
  /** Does nothing to a window that has come back meanwhile. */
  revive(): void;
  askToTryAgain(): Promise<boolean>;
  giveUp(): void;
}

/** Brings back a window that has crashed, and turns to the user when it keeps crashing. */
export class WindowRevival {
  private lossTimes: number[] = [];

  constructor(private readonly hands: WindowRevivalHands) {}

  async onLost(): Promise<void> {
    const { isQuitting, revive, askToTryAgain, giveUp } = this.hands;
    if (isQuitting()) return;
    const now = Date.now();
    this.lossTimes = [...this.lossTimes.filter((lostAt) => now - lostAt < LOSS_WINDOW_MS), now];
    if (this.lossTimes.length > MAX_LOSSES_IN_WINDOW) {
      this.lossTimes = [];
      if (!(await askToTryAgain())) return giveUp();
    }
    await delay(PAUSE_MS);
    if (!isQuitting()) revive();
  }
}
