import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { buildDeepLink } from "@korvane/protocol";
import { type LaunchedApp, launchApp, type TestPage } from "@korvane/shell/testing";

/** Runs a bench in an application of its own, with Ann signed in. All of it is gone afterwards, its home too. */
export async function benchSignedIn<Figures>(measure: (app: LaunchedApp) => Promise<Figures>): Promise<Figures> {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env, home });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf("[data-nav-item=inbox]");
    return await measure(app);
  } finally {
    await app.stop();
    await services.close();
    rmSync(home, { recursive: true });
  }
}

/** Opens a file's tab, and waits for the element that shows the file. */
export async function openFileTab({ test }: LaunchedApp, path: string, content: string): Promise<void> {
  await test.emit("open-url", buildDeepLink("korvane", "file-preview", { path }));
  await test.page().waitFor(content);
}

/**
 * The milliseconds from the click on the present tab to its content, for several returns to it. A tab in the background
 * keeps nothing of its file, so each return reads it anew.
 */
export async function timeReturns(page: TestPage, content: string, count: number): Promise<number[]> {
  const returnOften = async (wanted: string, times: number) => {
    const tab = document.querySelector<HTMLElement>("[data-slot=tab-bar] [role=tab][aria-selected=true]");
    async function click(control: HTMLElement | null, showsFile: boolean) {
      control?.click();
      const height = () => document.querySelector<HTMLElement>(wanted)?.offsetHeight;
      while (Boolean(height()) !== showsFile) await new Promise((resolve) => setTimeout(resolve));
    }
    const taken: number[] = [];
    while (taken.length < times) {
      await click(document.querySelector("[data-nav-item=home]"), false);
      await new Promise((resolve) => setTimeout(resolve, 100));
      const began = performance.now();
      await click(tab, true);
      taken.push(performance.now() - began);
    }
    return taken;
  };
  return page.evaluate(returnOften, content, count);
}
