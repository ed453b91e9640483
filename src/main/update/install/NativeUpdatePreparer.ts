/*
 * Turns an updater that reports through events into two steps: a promise that settles once the
 * update is staged, and a synchronous hand-over. A single state carries the version from one to
 * the other, and the hand-over throws unless staging has ended well.
 */
import type { MacOnly } from "@korvane/shell";

type Preparation =
  { state: "none" } | { state: "running"; version: string; done: Promise<void> } | { state: "ready"; version: string };

/** macOS installs by itself: the system takes over what was downloaded, and says when it can. */
export class NativeUpdatePreparer {
  private preparation: Preparation = { state: "none" };
  private isInstalling = false;

  constructor(private readonly updater: MacOnly["updater"]) {}

  isPending(): boolean {
    return this.preparation.state === "running" || this.isInstalling;
  }

  async prepare(version: string): Promise<void> {
    this.refuseWhileInstalling();
    if (this.preparation.state === "running") {
      // A second caller shares the running work, so a failure reaches both.
      if (this.preparation.version === version) return this.preparation.done;
      throw new Error("A different update is still being prepared");
    }
    if (this.preparation.state === "ready" && this.preparation.version === version) return;
    const done = this.stage();
    // No `await` lies between the checks above and this line, so two calls can't both start
    // staging.
    this.preparation = { state: "running", version, done };
    try {
      await done;
      this.preparation = { state: "ready", version };
    } catch (error) {
      this.preparation = { state: "none" };
      throw error;
    }
  }

  install(): void {
    if (this.preparation.state !== "ready") throw new Error("Native update is not ready");
    this.refuseWhileInstalling();
    // Stays set once `quitAndInstall` has returned, which blocks both steps from then on. After a
    // throw it is cleared while the state is still "ready", so `install` can be repeated without
    // staging again.
    this.isInstalling = true;
    try {
      this.updater.quitAndInstall();
    } catch (error) {
      this.isInstalling = false;
      throw error;
    }
  }

  private refuseWhileInstalling(): void {
    if (this.isInstalling) throw new Error("Native installation has already started; quit and reopen the app");
  }

  private async stage(): Promise<void> {
    const { updater } = this;
    let stopListening = () => {};
    try {
      await new Promise<void>((resolve, reject) => {
        const onNone = () => reject(new Error("Native update is not available"));
        updater.on("update-downloaded", resolve);
        updater.on("update-not-available", onNone);
        updater.on("error", reject);
        // Set before `checkForUpdates` runs, so `finally` removes the listeners even when that
        // call throws.
        stopListening = () => {
          updater.off("update-downloaded", resolve);
          updater.off("update-not-available", onNone);
          updater.off("error", reject);
        };
        updater.checkForUpdates();
      });
    } finally {
      stopListening();
    }
  }
}
