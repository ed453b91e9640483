import { spawn } from "node:child_process";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readJsonFile } from "@korvane/files";
import { expect, onTestFinished, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ensureLocalServices } from "./ensureLocalServices.ts";
import { temporaryFolder } from "./temporaryFolder.fixture.ts";

const SERVER = join(import.meta.dirname, "../../../dist/local-services/start.js");

function launchIn(dir: string, port = 0) {
  const serverCommand: [string, ...string[]] = [process.execPath, SERVER];
  const env = { HOME: "/home/ann", KORVANE_X: "1", AWS_SECRET: "no" };
  return { dir, port, serverCommand, applicationCommand: ["korvane"], env, log: createRecordingLogger() };
}

test("the services are started once, whatever an earlier run left behind, and a taken port only warns", async () => {
  const dir = temporaryFolder();
  const file = join(dir, "services.json");
  const announced = () => Object(readJsonFile(file));
  writeFileSync(file, JSON.stringify({ pid: process.pid, port: 1, token: "from before the reboot" }));

  await ensureLocalServices(launchIn(dir));
  await expect.poll(() => announced().pid).not.toBe(process.pid);
  const { pid, port } = announced();
  onTestFinished(async () => {
    process.kill(pid);
    await expect.poll(() => existsSync(file)).toBe(false);
  });
  expect(readJsonFile(join(dir, "app.json"))).toEqual({
    command: ["korvane"],
    env: { HOME: "/home/ann", KORVANE_X: "1" },
  });

  const [second, elsewhere] = [launchIn(dir, port), launchIn(temporaryFolder(), port)];
  await Promise.all([ensureLocalServices(second), ensureLocalServices(elsewhere)]);
  expect([second.log.lines, elsewhere.log.lines]).toMatchObject([[], [{ level: "warn" }]]);
});

test("deleting the folder after a quit resets the data, though the last run's server is still there", async () => {
  const dir = temporaryFolder();
  const announced = () => Object(readJsonFile(join(dir, "services.json")));
  const old = spawn(process.execPath, [SERVER, "--dir", dir, "--port", "0", "--until-unused"], { stdio: "ignore" });
  await expect.poll(() => announced().pid).toBe(old.pid);
  const launch = launchIn(dir, announced().port);
  rmSync(dir, { recursive: true });

  await ensureLocalServices(launch);
  const { pid, port } = announced();
  onTestFinished(() => void process.kill(pid));
  expect([pid === old.pid, port, launch.log.lines]).toEqual([false, launch.port, []]);
});
