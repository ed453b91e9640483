/*
 * Stalls, freezes and kills the main process of a running application, and checks how its watchers
 * report it, ask the user and clean up. The tests share a launcher, so each first notes how long
 * the health journal and the list of dialogs already are and then looks only at what came later.
 * Answers to dialogs are set before the trouble starts, because the prompt comes up by itself. A
 * blocked process goes on once the file `released` appears in its home.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { dialogsShown, findProcess, reportedCodes, untilReady, withSabotage } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

/**
 * Answers are positions in a dialog's row of buttons: 0 is "继续等待". 1 is "重启 Korvane" in the first
 * prompt but "退出 Korvane" once a restarted process stalls as well.
 */
const KEEP_WAITING = 0;
const ACT = 1;
/**
 * Runs inside the application. Atomics.wait holds the thread without using the processor: the cell
 * holds the expected 0 and nobody wakes it, so each turn lasts its full 50 ms. The event loop gets
 * no turn until the file exists.
 */
const BLOCK_UNTIL_RELEASED = `while (!process.getBuiltinModule("fs").existsSync(process.env.HOME + "/released"))
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);`;

/**
 * `env` has to be there at launch for `sabotage` to work later.
 */
const { env, sabotage } = withSabotage();
const launch = shareKorvane({ env });

async function launchWatched() {
  const app = await launch();
  // A file left by an earlier test would end the next blockage at once.
  rmSync(join(app.home, "released"), { force: true });
  await untilReady(app);
  const pid = await app.mainPid();
  // On a busy machine start-up has short stalls of its own.
  const linesSoFar = app.healthJournal().length;
  const dialogsSoFar = (await dialogsShown(app)).length;
  // Holds one observer's lines since the launch, without changes of stage and lines about the
  // system, so that tests can compare whole sequences.
  const story = (observer = "detached") =>
    app
      .healthJournal()
      .slice(linesSoFar)
      .filter((line) => line.observer === observer && !/^(system-|main-stage-changed)/.test(line.type));
  const dialogs = async () => (await dialogsShown(app)).slice(dialogsSoFar);
  return { app, pid, story, dialogs, sabotage: (code: string) => sabotage(app, code) };
}

const typesOf = (lines: { type: string }[]) => lines.map(({ type }) => type);

test("a long stall brings exactly one prompt, and both watchers see the recovery", async () => {
  const { app, pid, story, dialogs, sabotage } = await launchWatched();
  await app.test.answer("message", KEEP_WAITING);

  await sabotage(BLOCK_UNTIL_RELEASED);
  // Waiting for the choice first makes the pause below start after the prompt was answered, which
  // leaves time for a wrong second prompt to show.
  await expect.poll(() => typesOf(story())).toContain("recovery-prompt-choice");
  // Longer than it took to raise the first prompt.
  await sleep(4500);
  writeFileSync(join(app.home, "released"), "");

  await expect
    .poll(() => typesOf(story()))
    .toEqual(["main-unresponsive", "recovery-prompt-requested", "recovery-prompt-choice", "main-responsive"]);
  // The observer in the utility process notes the stall and its end but raises no prompt.
  await expect.poll(() => typesOf(story("utility"))).toEqual(["main-unresponsive", "main-responsive"]);
  await expect.poll(() => JSON.stringify(app.log())).toMatch(/main process unresponsive.*main process recovered/);
  expect(await dialogs()).toMatchObject([{ buttons: ["继续等待", "重启 Korvane"] }]);
  // The same pid shows that waiting it out led to no restart.
  expect(await app.mainPid()).toBe(pid);
});

test('"restart" brings a blocked application back; when that one stops too, it can only be ended', async () => {
  const { app, pid, story, dialogs, sabotage } = await launchWatched();
  // Noted before the restart, since later the successor's processes are in the list too and only
  // these must vanish.
  const oldProcesses = app.processIds();
  await app.test.answer("message", ACT);

  await sabotage(BLOCK_UNTIL_RELEASED);
  await expect.poll(story).toMatchObject([
    { type: "main-unresponsive", pid, phase: "running", stage: "ready" },
    { type: "recovery-prompt-requested", pid },
    { type: "recovery-prompt-choice", pid, choice: ACT },
    { type: "main-exited-for-recovery", pid, stage: "ready" },
    { type: "main-restart-requested", previousPid: pid, recoveryDepth: 1 },
  ]);
  await untilReady(app);
  const successor = await app.mainPid();
  expect(successor).not.toBe(pid);
  await expect.poll(() => app.allProcessIds().filter((id) => oldProcesses.includes(id))).toEqual([]);
  await expect.poll(() => reportedCodes(app)).toContain("MAIN_PROCESS_LOST");

  await app.test.answer("message", ACT);
  // Unlike the sabotage, SIGSTOP freezes the whole process, so it can't take part in its own end.
  process.kill(successor, "SIGSTOP");
  await expect.poll(app.allProcessIds, { timeout: 30_000 }).toEqual([]);
  expect(story().at(-1)).toMatchObject({ type: "main-force-quit-completed", pid: successor });
  expect((await dialogs()).map(({ buttons }) => buttons[ACT])).toEqual(["重启 Korvane", "退出 Korvane"]);
});

test("lost watchers are replaced; a killed main process is journaled and takes everything with it", async () => {
  const { app, pid, story } = await launchWatched();
  for (const mark of ["--korvane-watchdog", "healthObserver.js"]) {
    const lost = findProcess(app, mark);
    process.kill(Number(lost), "SIGKILL");
    // While no replacement is found, `?? lost` stands in for it, so the poll passes only with a
    // new pid and not in the gap between the two.
    await expect.poll(() => findProcess(app, mark) ?? lost).not.toBe(lost);
  }
  await untilReady(app);

  // SIGKILL can't be caught, so the journal entry must come from a watcher.
  process.kill(pid, "SIGKILL");

  await expect.poll(app.allProcessIds).toEqual([]);
  expect(story()).toMatchObject([
    { type: "watchdog-exited" },
    { type: "main-exited-unexpectedly", pid, stage: "ready", shutdownReason: null },
  ]);
});

test("a process that hangs after its shutdown is ended without a question", async () => {
  const { app, pid, story, dialogs, sabotage } = await launchWatched();
  // Exit handlers run when the shutdown is already done, so the block holds a process that has
  // nothing left to do. Nobody writes `released` here, so it can't end by itself. "armed" shows
  // that the handler is in place before the test quits.
  await sabotage(`process.on("exit", () => { ${BLOCK_UNTIL_RELEASED} }); console.log("armed")`);
  await expect.poll(app.output).toContain("armed");

  await app.quit();

  await expect.poll(app.allProcessIds).toEqual([]);
  expect(story().at(-1)).toMatchObject({ type: "main-final-exit-terminated", pid, shutdownReason: "user" });
  expect(await dialogs()).toEqual([]);
});
