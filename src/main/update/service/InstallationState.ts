/** Whether an update is being installed. The application quits for it. */
export class InstallationState {
  private state: "none" | "begun" | "quitting" = "none";

  /** It hasn't been given up since. */
  get isBegun(): boolean {
    return this.state !== "none";
  }

  get isQuitting(): boolean {
    return this.state === "quitting";
  }

  begin(): void {
    this.state = "begun";
  }

  /** From here on a quit saves no drafts again, and the watchdogs learn what it is for. */
  beginQuit(): void {
    this.state = "quitting";
  }

  /** The installer may still be waiting for the process to end. */
  giveUpQuit(): void {
    if (this.state === "quitting") this.state = "begun";
  }

  giveUp(): void {
    this.state = "none";
  }
}
