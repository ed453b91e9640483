import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { DisposeInterceptor } from "../../devtools/pages/interceptors.ts";

/** One interceptor of a kind for each page. */
export class PageInterceptors {
  private readonly pages = new Map<string, Promise<DisposeInterceptor | undefined>>();

  constructor(
    private readonly install: (browser: NativeCdpBrowser, pageId: string) => Promise<DisposeInterceptor>,
    private readonly onFailure: (pageId: string, error: unknown) => void,
  ) {}

  /** Resolves when the page's interceptor stands, whoever asked for it first. After a failure the next call tries again. */
  async ensure(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    const installation =
      this.pages.get(pageId) ??
      this.install(browser, pageId).catch((error) => {
        if (this.pages.get(pageId) === installation) this.pages.delete(pageId);
        return void this.onFailure(pageId, error);
      });
    this.pages.set(pageId, installation);
    await installation;
  }

  forgetPage(pageId: string): void {
    void this.pages.get(pageId)?.then((dispose) => dispose?.());
    this.pages.delete(pageId);
  }
}
