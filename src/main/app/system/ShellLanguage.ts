import { ListenerSet } from "#shared/ListenerSet.ts";
import { normalizeUiLanguage, type UiLanguage } from "#shared/uiLanguage.ts";

/** The language of the main process's own boxes: the one that the page last told, and until then the system's. */
export class ShellLanguage {
  private override: UiLanguage | undefined;
  private readonly told = new ListenerSet<[UiLanguage]>();

  constructor(private readonly getSystemLocale: () => string) {}

  readonly selectShellLanguage = (): UiLanguage => this.override ?? normalizeUiLanguage(this.getSystemLocale());

  /** The page tells it anew whenever the agent begins to serve it. */
  readonly whenNextTold = (): Promise<UiLanguage> =>
    new Promise((resolve) => {
      const stop = this.told.add((language) => {
        stop();
        resolve(language);
      });
    });

  setShellLanguage(language: UiLanguage): void {
    this.override = language;
    this.told.emit(language);
  }
}
