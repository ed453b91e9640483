// `npm test` runs every stage; `node scripts/test.mjs check|unit|app [filters]` runs one.
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { readJson, root } from "./project.mjs";
import { BROWSER, DESKTOP_TOOLS, installPackages, TEST_CLIENTS, TEST_DISPLAY } from "./setup.mjs";

/** @typedef {{ passed: number, failed: number, skipped?: number }} Count */

const [only, ...filters] = process.argv.slice(2);

/** @type {Record<string, () => Promise<Count[]>>} */
const stages = {
  check: async () => {
    // Each thread works out most types for itself, and the unit tests need the processor.
    const threads = only === undefined ? ["--singleThreaded"] : [];
    const counts = await Promise.all([
      check("format and lint", "@biomejs/biome", "check", "--error-on-warnings"),
      ...["node", "page", "tests"].map((side) =>
        check(`types (${side})`, "typescript", "-p", `tsconfig.${side}.json`, ...threads),
      ),
    ]);
    // The application tests would do it themselves, with most of the machine idle.
    if (only === undefined) await run([join(root, "scripts/build.mjs")], { NODE_ENV: "production" });
    return counts;
  },
  unit: async () => {
    // Two runs would draw over each other's reports in a terminal.
    if (only !== undefined) return [await runTests("--project=node*", "--project=dom*")];
    // One process couldn't hand out the modules as fast as all workers ask for them. Both take about as long.
    return Promise.all([
      runTests("--project=node*", workers(0.6), "--reporter=./scripts/lastTests.mjs"),
      runTests("--project=dom*", workers(0.3)),
    ]);
  },
  app: async () => {
    // Each of these tests starts a browser and several processes, and waits for a good part of its time.
    return [await runTests("--project=app", workers(0.7))];
  },
};

const opensWindows = only === undefined || only === "app";
installPackages(opensWindows ? { ...BROWSER, ...DESKTOP_TOOLS, ...TEST_DISPLAY, ...TEST_CLIENTS } : {});
/** @type {string[]} */
const failedChecks = [];
const folder = mkdtempSync(join(tmpdir(), "korvane-tests-"));
const lastUnitTests = join(folder, "last-unit-tests");
// The checks end long before the unit tests do.
const [checked, unitTested] = [start("check"), start("unit")];
// It takes the application tests some seconds to begin.
await Promise.all([checked, Promise.race([unitTested, untilThere(lastUnitTests)])]);
const counts = (await Promise.all([checked, unitTested, start("app")])).flat();
rmSync(folder, { recursive: true });
// What they found stands among the tests' output.
for (const title of failedChecks) console.log(`✗ ${title}`);
const passed = counts.reduce((sum, count) => sum + count.passed, 0);
const failed = counts.reduce((sum, count) => sum + count.failed, 0);
const skipped = counts.reduce((sum, count) => sum + (count.skipped ?? 0), 0);
console.log(`${passed} passed, ${failed} failed, ${skipped} skipped`);
process.exit(failed > 0 || passed === 0 ? 1 : 0);

/** @param {string} name */
async function start(name) {
  return only === undefined || only === name ? ((await stages[name]?.()) ?? []) : [];
}

/** @param {number} share of the processors */
function workers(share) {
  return `--maxWorkers=${Math.ceil(availableParallelism() * share)}`;
}

/** @param {string} file */
async function untilThere(file) {
  while (!existsSync(file)) await sleep(200, undefined, { ref: false });
}

/**
 * @param {string} title
 * @param {string} tool
 * @param {...string} args
 */
async function check(title, tool, ...args) {
  const ok = await runTool(tool, args);
  console.log(`${ok ? "✓" : "✗"} ${title}`);
  if (!ok) failedChecks.push(title);
  return { passed: Number(ok), failed: Number(!ok) };
}

/**
 * A runner that ran nothing, or failed outside any test, counts as one failure.
 * @param {...string} args
 */
async function runTests(...args) {
  const file = join(mkdtempSync(join(folder, "run-")), "report.json");
  const reporters = ["default", "json", "./scripts/secondTries.mjs"].map((reporter) => `--reporter=${reporter}`);
  reporters.push(`--outputFile.json=${file}`);
  const ok = await runTool("vitest", ["run", ...args, ...reporters, ...filters]);
  const report = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  const { numPassedTests: passed = 0, numFailedTests: failed = 0, numPendingTests: skipped = 0 } = report;
  return { passed, failed: ok && passed > 0 ? failed : Math.max(failed, 1), skipped };
}

/**
 * @param {string} tool a package with a command
 * @param {string[]} args
 * @returns {Promise<boolean>}
 */
function runTool(tool, args) {
  const [command] = Object.values(readJson(`node_modules/${tool}/package.json`).bin);
  return run([join(root, "node_modules", tool, command), ...args]);
}

/**
 * @param {string[]} script with its arguments
 * @param {NodeJS.ProcessEnv} [env]
 * @returns {Promise<boolean>}
 */
function run(script, env) {
  const child = spawn(process.execPath, script, {
    cwd: root,
    stdio: ["ignore", "inherit", "inherit"],
    env: { ...process.env, KORVANE_LAST_TESTS: lastUnitTests, ...env },
  });
  return new Promise((resolve) => child.on("close", (code) => resolve(code === 0)));
}
