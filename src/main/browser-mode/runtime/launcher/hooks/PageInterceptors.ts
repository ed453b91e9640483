import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { DisposeInterceptor } from "../../devtools/pages/interceptors.ts";

interface Installation {
  browser: NativeCdpBrowser;
  outcome: Promise<DisposeInterceptor | undefined>;
}

/** One interceptor of a kind for each page. They end with their connection, so a new connection gets new ones. */
export class PageInterceptors {
  private readonly pages = new Map<string, Installation>();

  constructor(
    private readonly install: (browser: NativeCdpBrowser, pageId: string) => Promise<DisposeInterceptor>,
    private readonly onFailure: (pageId: string, error: unknown) => void,
  ) {}

  /** Resolves when the page's interceptor stands, whoever asked for it first. After a failure the next call tries again. */
  async ensure(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    if (this.pages.get(pageId)?.browser !== browser) {
      const outcome = this.install(browser, pageId).catch((error) => {
        if (this.pages.get(pageId)?.browser === browser) this.pages.delete(pageId);
        return void this.onFailure(pageId, error);
      });
      this.pages.set(pageId, { browser, outcome });
    }
    await this.pages.get(pageId)?.outcome;
  }

  forgetPage(pageId: string): void {
    void this.pages.get(pageId)?.outcome.then((dispose) => dispose?.());
    this.pages.delete(pageId);
  }
}
