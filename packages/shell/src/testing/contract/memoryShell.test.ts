/*
 * Runs the shared contract against the in-memory shell, handing it the bridge and helper as
 * functions.
 */
import { vi } from "vitest";
import { createTestShell } from "../index.ts";
import bridge from "./bridge.fixture.ts";
import { runHelper } from "./runHelper.fixture.ts";
import { runProgram } from "./runProgram.fixture.ts";
import { shellContract } from "./shellContract.fixture.ts";

shellContract(async () => {
  const shell = createTestShell({ bridges: { "bridge.js": bridge }, helpers: { echo: runHelper } });
  await runProgram(shell, "/program");
  // The code is null until the program has ended, so this polls, for at most ten seconds.
  return { test: shell.test, ended: () => vi.waitUntil(() => shell.exitCode() !== null, 10_000).then(shell.exitCode) };
});
