import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Programs } from "./Programs.ts";
import { SystemOpener } from "./SystemOpener.ts";

vi.mock("../chromium/findChromium.ts", () => ({
  ROOT_FLAGS: [],
  findChromium: ({ HOME }: NodeJS.ProcessEnv) => `${HOME}/chromium`,
}));

/** Root's own browser ends badly after the opening has been told as a success. */
async function openSignIn(isAwaited?: () => boolean): Promise<() => boolean> {
  const home = mkdtempSync(join(tmpdir(), "opener-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const scripts = { "xdg-open": "/bin/sleep 4; echo > $HOME/ended; exit 1", chromium: "echo > $HOME/tried-again" };
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(home, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  const opener = new SystemOpener(new Programs({ PATH: home, DISPLAY: ":0", HOME: home }), () => {});
  await opener.openExternal("http://console.localhost/auth/login", isAwaited);
  expect(existsSync(join(home, "ended"))).toBe(false);
  await expect.poll(() => existsSync(join(home, "ended")), { timeout: 10_000 }).toBe(true);
  return () => existsSync(join(home, "tried-again"));
}

test("when a browser fails late, root gets another one only for a page that is still awaited", async () => {
  vi.spyOn(process, "getuid").mockReturnValue(0);
  const [awaited, signedIn, untold] = await Promise.all([
    openSignIn(() => true),
    openSignIn(() => false),
    openSignIn(),
  ]);
  await expect.poll(awaited).toBe(true);
  expect([signedIn(), untold()]).toEqual([false, false]);
}, 20_000);
