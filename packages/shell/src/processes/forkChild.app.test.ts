/*
 * Runs real child processes through `HelperTable` and `forkChild`, and checks their environment,
 * the order of messages and exit, and how a kill is reported. `start` writes the script to a
 * temporary folder, forks it and collects messages and exit in one list, so that a test can
 * compare their order.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { Emitter } from "../Emitter.ts";
import { forkChild } from "./forkChild.ts";
import { HelperTable } from "./HelperTable.ts";

/** In the script, `say` posts a number to the main process. */
function start(script: string) {
  const folder = mkdtempSync(join(tmpdir(), "shell-helper-"));
  const entry = join(folder, "helper.mjs");
  writeFileSync(entry, `const say = (number) => process.send("message 0 " + number);\n${script}`);
  const options = { serviceName: "probe", env: { ONLY: "this" }, output: "pipe" } as const;
  const helper = new HelperTable(new Emitter(), forkChild).fork(entry, options);
  const heard: unknown[] = [];
  helper.on("message", (data) => heard.push(data));
  helper.on("exit", (code) => heard.push(`exit ${code}`));
  onTestFinished(() => {
    helper.kill();
    rmSync(folder, { recursive: true });
  });
  return { helper, heard };
}

test("a helper has exactly the given environment, and its last message comes before its exit", async () => {
  const { helper, heard } = start(
    "console.log(JSON.stringify([process.env, process.execArgv])); say(1); process.exit(1)",
  );
  // The empty list is `execArgv`: Node flags of the test's own process must not pass to the
  // helper.
  expect(helper.stdout && JSON.parse(await text(helper.stdout))).toEqual([{ ONLY: "this" }, []]);
  await expect.poll(() => heard).toEqual([1, "exit 1"]);
});

// 143 is 128 + 15 for SIGTERM, reported although the script exits with 0. A script that ignores
// SIGTERM gets SIGKILL two seconds later: 128 + 9 = 137.
test.each([
  ["exits with 0 on the signal", "process.exit(0)", "exit 143"],
  ["ignores the signal", "{}", "exit 137"],
])("a killed helper that %s still ends as killed", async (_what, reaction, exit) => {
  const { helper, heard } = start(`process.on("SIGTERM", () => ${reaction}); setInterval(() => {}, 1000); say(1)`);
  // Once 1 has arrived, the SIGTERM handler is in place. An earlier signal would end the script by
  // default, without testing its reaction.
  await expect.poll(() => heard).toEqual([1]);
  helper.kill();
  await expect.poll(() => heard).toEqual([1, exit]);
});
