import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, onTestFinished } from "vitest";
import type { WindowOptions } from "../../index.ts";
import type { LaunchOptions } from "../../testing/index.ts";
import { buildCheckApp, type CheckApp } from "./checkApp.fixture.ts";
import { startDisplay } from "./display.fixture.ts";
import type { Main } from "./main.fixture.ts";

export const SCREENS = ["headless", "under a window manager"] as const;

/**
 * Builds the application once for the tests around it; each launch is stopped when its test ends.
 * The application that `borrow` lends runs on with `sharedEnv`, for the next test to borrow.
 */
export function useCheckApp(screen: (typeof SCREENS)[number] = "headless", sharedEnv?: Record<string, string>) {
  let built: Awaited<ReturnType<typeof buildCheckApp>>;
  let display: Awaited<ReturnType<typeof startDisplay>> | undefined;
  let shared: CheckApp | undefined;
  beforeAll(async () => {
    [built, display] = await Promise.all([buildCheckApp(), screen === "headless" ? undefined : startDisplay()]);
  });
  afterAll(async () => {
    await shared?.stop();
    await display?.stop();
    built.remove();
  });
  return {
    async launch(options?: LaunchOptions): Promise<CheckApp> {
      const app = await built.launch({ display: display?.name, ...options });
      onTestFinished(() => app.stop());
      return app;
    },
    /** For a test that leaves nothing another could notice. It gets a window of its own, and no earlier events. */
    async borrow(options?: Partial<WindowOptions>): Promise<CheckApp & { windowId: number }> {
      shared ??= await built.launch({ display: display?.name, args: ["--no-window"], env: sharedEnv });
      const app = shared;
      onTestFinished(async ({ task }) => {
        if (task.result?.state !== "fail") return app.inMain(closeAll);
        shared = undefined;
        await app.stop();
      });
      const windowId = await app.inMain((main, windowOptions) => {
        for (const list of [main.events, main.consoleLines]) list.length = 0;
        return main.open(windowOptions).id;
      }, options);
      return { ...app, windowId };
    },
    /** Runs a program on the display, and gives its output. */
    onDisplay: (program: string, ...args: string[]) => display?.run(program, ...args) ?? "",
  };
}

function closeAll({ shell }: Main): void {
  for (const window of shell.windows.all()) window.destroy();
}

/** A server for the length of a test. Gives its origin. */
export async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
