import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, onTestFinished } from "vitest";
import type { LaunchOptions } from "../../testing/index.ts";
import { buildCheckApp, type CheckApp } from "./checkApp.fixture.ts";
import { startDisplay } from "./display.fixture.ts";

export const SCREENS = ["headless", "under a window manager"] as const;

/** Builds the application once for the tests around it; each launch is stopped when its test ends. */
export function useCheckApp(screen: (typeof SCREENS)[number] = "headless") {
  let built: Awaited<ReturnType<typeof buildCheckApp>>;
  let display: Awaited<ReturnType<typeof startDisplay>> | undefined;
  beforeAll(async () => {
    [built, display] = await Promise.all([buildCheckApp(), screen === "headless" ? undefined : startDisplay()]);
  });
  afterAll(async () => {
    await display?.stop();
    built.remove();
  });
  return {
    async launch(options?: LaunchOptions): Promise<CheckApp> {
      const app = await built.launch({ display: display?.name, ...options });
      onTestFinished(() => app.stop());
      return app;
    },
    /** Runs a program on the display, and gives its output. */
    onDisplay: (program: string, ...args: string[]) => display?.run(program, ...args) ?? "",
  };
}

/** A server for the length of a test. Gives its origin. */
export async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
