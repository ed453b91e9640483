import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { lstatSync, readFileSync, readlinkSync, symlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { buildProgram } from "../testing/contract/buildProgram.fixture.ts";
import { stepsOf } from "../testing/contract/shellContract.fixture.ts";
import { isAlive } from "../testing/real/processFamily.ts";

const program = buildProgram();
const lockIn = (home: string) => join(home, ".config/Probe/instance.lock");

test("a second launch hands over its link and ends; a signal quits the first, which leaves no lock", async () => {
  const first = await program.launch();
  await first.mainPid();
  const second = await program.launch({ home: first.home, args: ["probe://sign-in?code=店"] });
  expect(await second.exited).toBe(0);
  expect(second.processIds()).toEqual([]);
  await expect
    .poll(() => stepsOf(first.test)("events"))
    .toEqual([["second-instance", [process.execPath, program.entry, "probe://sign-in?code=店"]]]);

  await first.quit();
  expect(await first.exited).toBe(0);
  expect(lstatSync(lockIn(first.home), { throwIfNoEntry: false })).toBeUndefined();
});

test("of several launches that find a dead holder's lock at once, one stays", async () => {
  const { home, quit } = await program.launch();
  await quit();
  // The pid is alive, but it is a later process that has been given the same one.
  symlinkSync(`${process.pid}:1:/nowhere/instance.socket`, lockIn(home));
  const launches = await Promise.all([1, 2, 3, 4].map(() => program.launch({ home })));
  const running = () => launches.filter((launch) => launch.process.exitCode === null).map(({ process }) => process.pid);
  await expect.poll(running).toHaveLength(1);
  expect(readlinkSync(lockIn(home))).toMatch(new RegExp(`^${running()[0]}:`));
});

test("a relaunched application gets the lock, its arguments and the same keyring", async () => {
  const app = await program.launch();
  const run = stepsOf(app.test);
  const sealed = await run("shell.secureStorage.encrypt", "token");
  await run("shell.app.relaunch", [program.entry, "--recovered"]);
  await run("soon", "shell.app.quit");
  await app.exited;

  expect(await run("shell.secureStorage.decrypt", sealed)).toBe("token");
  const successor = await app.mainPid();
  expect(successor).not.toBe(app.process.pid);
  expect(readFileSync(`/proc/${successor}/cmdline`, "utf8")).toContain("--recovered");
  expect(readlinkSync(lockIn(app.home))).toMatch(new RegExp(`^${successor}:`));
});

test("two seconds after kill -9 nothing is left, and the next launch takes the lock over", { retry: 2 }, async () => {
  const app = await program.launch();
  const helper = await stepsOf(app.test)("startHelper");
  const family = app.processIds();
  expect(family).toContain(helper);
  app.process.kill("SIGKILL");
  await expect.poll(() => [...family.filter(isAlive), ...app.processIds()], { timeout: 2_000 }).toEqual([]);

  const next = await program.launch({ home: app.home });
  expect(await stepsOf(next.test)("windowCount")).toBe(1);
});

test("a detached process with nothing but desktopEnv shows a box that the test answers", async () => {
  const app = await program.launch();
  const env = await stepsOf(app.test)("shell.app.desktopEnv");
  await app.test.answer("message", 1);
  const watchdog = spawn(process.execPath, [program.entry, "--watchdog"], { env });
  expect(await once(watchdog, "exit")).toEqual([11, null]);
  expect(await app.test.recorded()).toMatchObject([{ kind: "dialog", data: { title: "Not responding" } }]);
  expect(await app.mainPid()).toBe(app.process.pid);
});

test("with a visitor's address set, a link is posted there and the link in the answer comes back", async () => {
  const visitor = createServer(async (request, response) => {
    response.end(JSON.stringify({ link: `probe://back?from=${Object(await json(request)).url}` }));
  });
  await once(visitor.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void visitor.close());
  const KORVANE_OPEN_EXTERNAL = `http://127.0.0.1:${(visitor.address() as AddressInfo).port}/`;
  const run = stepsOf((await program.launch({ env: { KORVANE_OPEN_EXTERNAL } })).test);
  await run("shell.desktop.openExternal", "https://id.test/");
  await expect
    .poll(() => run("events"))
    .toEqual([["second-instance", expect.arrayContaining(["probe://back?from=https://id.test/"])]]);
});

test("a registered scheme becomes the system's default, with its command quoted", async () => {
  const { home, test: control } = await program.launch();
  const command = ["/usr/bin/node", "/my apps/100% $ure"];
  expect(await stepsOf(control)("shell.app.registerUrlScheme", "probe", command)).toBe(true);
  expect(await stepsOf(control)("shell.app.registerUrlScheme", "../probe")).toBe(false);
  const query = ["query", "default", "x-scheme-handler/probe"];
  const { stdout } = await promisify(execFile)("xdg-mime", query, { env: { HOME: home, PATH: process.env.PATH } });
  expect(readFileSync(join(home, ".local/share/applications", stdout.trim()), "utf8")).toContain(
    String.raw`Exec=/usr/bin/node "/my apps/100%% \\$ure" %u`,
  );
});

test("a helper's script that is started by hand has no parent port", async () => {
  const { stdout } = await promisify(execFile)(process.execPath, [join(program.folder, "helper.js")]);
  expect(stdout).toBe("started by hand\n");
});
