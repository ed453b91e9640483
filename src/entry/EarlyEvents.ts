import type { App, AppEvents } from "@korvane/shell";

/** Holds what the system asks of the application while most of its code is still loading. */
export class EarlyEvents {
  private readonly launches: string[][] = [];
  private readonly links: string[] = [];
  private isQuitWanted = false;

  constructor(private readonly app: App) {
    app.on("second-instance", this.onLaunch);
    app.on("open-url", this.onLink);
    app.on("before-quit", this.onQuit);
  }

  /** Ends the holding. Call it once the real listeners are there. */
  handOver(listeners: { onLaunch(argv: string[]): void; onLink(url: string): void }): void {
    this.app.off("second-instance", this.onLaunch);
    this.app.off("open-url", this.onLink);
    this.app.off("before-quit", this.onQuit);
    this.launches.forEach(listeners.onLaunch);
    this.links.forEach(listeners.onLink);
    if (this.isQuitWanted) this.app.quit();
  }

  private readonly onLaunch = (argv: string[]) => void this.launches.push(argv);

  private readonly onLink = (event: AppEvents["open-url"][0], url: string) => {
    event.preventDefault();
    this.links.push(url);
  };

  private readonly onQuit = (event: AppEvents["before-quit"][0]) => {
    event.preventDefault();
    this.isQuitWanted = true;
  };
}
