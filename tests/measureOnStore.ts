/*
 * Launches the built application on local services in a temporary home, signs in as account a1 of
 * company c1, and hands the page and the path of the store file to the given function. Its figures
 * are returned once the application, the services and the home are gone, also when measuring
 * throws.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";

/** For a bench that fills the agent's database itself: measures in a signed-in window, and leaves nothing behind. */
export async function measureOnStore<Figures>(
  measure: (page: TestPage, storePath: string) => Promise<Figures>,
): Promise<Figures> {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env, home });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf("[data-nav-item=inbox]");
    // The folder is listed a single time, so the wait for the inbox link has to come first.
    const files = readdirSync(home, { recursive: true, encoding: "utf8" });
    return await measure(page, join(home, files.find((file) => file.endsWith("store.sqlite")) ?? ""));
  } finally {
    await app.stop();
    await services.close();
    rmSync(home, { recursive: true });
  }
}
