import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { readJsonFile } from "@korvane/files";
import { range } from "es-toolkit";
import { expect, onTestFinished, test } from "vitest";
import { ensureLocalServices } from "./ensureLocalServices.ts";
import { temporaryFolder } from "./temporaryFolder.fixture.ts";

const SERVER = join(import.meta.dirname, "../../../dist/local-services/start.js");

function launchIn(dir: string, port = 0) {
  const serverCommand: [string, ...string[]] = [process.execPath, SERVER];
  const env = { HOME: "/home/ann", KORVANE_X: "1", AWS_SECRET: "no" };
  return { dir, port, serverCommand, applicationCommand: ["korvane"], env };
}

test("the services are started once, whatever an earlier run left behind and whoever has taken their port", async () => {
  const dir = temporaryFolder();
  const file = join(dir, "services.json");
  const announced = () => Object(readJsonFile(file));
  // Says yes to everything, and would have liked the token.
  const heard: string[] = [];
  const stranger = createServer((request, response) => {
    heard.push(JSON.stringify([request.url, request.headers]));
    response.end("{}");
  });
  await once(stranger.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void stranger.close());
  const taken = (stranger.address() as AddressInfo).port;
  writeFileSync(file, JSON.stringify({ pid: process.pid, port: taken, token: "from before the reboot" }));

  const [port, samePort] = await Promise.all([1, 2].map(() => ensureLocalServices(launchIn(dir, taken))));
  expect([samePort, heard.join().includes("before the reboot")]).toEqual([port, false]);
  const { pid } = announced();
  onTestFinished(async () => {
    process.kill(pid);
    await expect.poll(() => existsSync(file)).toBe(false);
  });
  expect(readJsonFile(join(dir, "app.json"))).toEqual({
    command: ["korvane"],
    env: { HOME: "/home/ann", KORVANE_X: "1" },
  });

  expect(await ensureLocalServices(launchIn(dir))).toBe(port);
});

test("when the services die, nobody else gets their port, and others take over there", async () => {
  const dir = temporaryFolder();
  const announcedPid = () => Object(readJsonFile(join(dir, "services.json"))).pid;
  const port = await ensureLocalServices(launchIn(dir));
  onTestFinished(() => void process.kill(announcedPid()));
  for (const _death of [1, 2]) {
    const pid = announcedPid();
    process.kill(pid, "SIGKILL");
    const takers = range(200).map(async (after) => {
      await delay(after);
      await once(createServer().listen(port, "127.0.0.1"), "listening");
    });
    await expect(Promise.any(takers)).rejects.toThrow();
    await expect.poll(announcedPid).not.toBe(pid);
    expect(await ensureLocalServices(launchIn(dir))).toBe(port);
  }
});

test("after a power cut the services start anew, and stay", async () => {
  const dir = temporaryFolder();
  const file = join(dir, "services.json");
  const port = await ensureLocalServices(launchIn(dir));
  const left = readFileSync(file, "utf8");
  process.kill(JSON.parse(left).pid);
  await expect.poll(() => existsSync(file)).toBe(false);
  writeFileSync(file, left);

  expect(await ensureLocalServices(launchIn(dir, port))).toBe(port);
  await delay(500);
  const { pid } = Object(readJsonFile(file));
  expect(pid).toEqual(expect.any(Number));
  process.kill(pid);
});

test("deleting the folder after a quit resets the data, though the last run's server is still there", async () => {
  const dir = temporaryFolder();
  const announced = () => Object(readJsonFile(join(dir, "services.json")));
  const old = spawn(process.execPath, [SERVER, "--dir", dir, "--port", "0", "--until-unused"], { stdio: "ignore" });
  await expect.poll(() => announced().pid).toBe(old.pid);
  const launch = launchIn(dir, announced().port);
  rmSync(dir, { recursive: true });

  expect(await ensureLocalServices(launch)).toBe(launch.port);
  const { pid } = announced();
  onTestFinished(() => void process.kill(pid));
  expect(pid).not.toBe(old.pid);
});
