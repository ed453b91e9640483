// Takes the README's pictures from the running application. Run it after changing how those screens look.

import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startLocalServices } from "@korvane/local-services";
import { launchApp } from "@korvane/shell/testing";
import { root } from "./project.mjs";
import { runScript } from "./setup.mjs";

/**
 * Waited before each picture, since a selector can match while its screen is still loading or
 * moving.
 */
const SETTLE_MS = 2500;
const COMPOSER = "[aria-label=Assistant] [role=textbox][contenteditable=true]";

// Has to come first, because the application is launched from dist/main/main.js.
runScript("build.mjs");
/**
 * Started before the application, whose environment takes in the values that the services give.
 */
const services = await startLocalServices();
const app = await launchApp(join(root, "dist/main/main.js"), { env: { ...services.env, KORVANE_AGENT_SEED: "demo" } });
try {
  const page = app.test.page();
  // Sets who is visiting before the login page is opened at the services' console.
  services.patchState({ visitor: { account: "a1", company: "c1" } });
  await page.call("authAPI.openLoginBrowser", { attemptId: "pictures", url: `${services.consoleUrl}/auth/login` });
  // The login goes on after the call, so the composer's appearance is the sign that the
  // application can be used.
  await page.waitFor(COMPOSER);
  await page.resize(1440, 860);

  await page.click("[data-nav-item=browser]");
  await page.click(COMPOSER);
  await page.type("ask me what the sales report should cover");
  await page.press("Enter");
  // The question is sent to get a decision card, and the picture waits until the assistant shows
  // it.
  await page.waitFor("[aria-label=Assistant] [data-slot=decision-card]");
  await take("chat");

  await page.click("[data-nav-item=analysis]");
  await take("boards");

  /** @param {string} name */
  async function take(name) {
    await sleep(SETTLE_MS);
    await page.screenshot(join(root, `docs/pictures/${name}.png`));
    console.log(`docs/pictures/${name}.png`);
  }
} finally {
  // The application stops before the services it was started with, also when a step above has
  // failed.
  await app.stop();
  await services.close();
}
