import { normalizeUiLanguage, type UiLanguage } from "#shared/uiLanguage.ts";

/** The language of the main process's own boxes: the one that the page last told, and until then the system's. */
export class ShellLanguage {
  private override: UiLanguage | undefined;

  constructor(private readonly getSystemLocale: () => string) {}

  readonly selectShellLanguage = (): UiLanguage => this.override ?? normalizeUiLanguage(this.getSystemLocale());

  setShellLanguage(language: UiLanguage): void {
    this.override = language;
  }
}
