// `npm test` runs the checks, then all tests; `node scripts/test.mjs check|unit|app [filters]` runs one of the three.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { readJson, root } from "./project.mjs";
import { BROWSER, DESKTOP_TOOLS, installPackages, TEST_CLIENTS, TEST_DISPLAY } from "./setup.mjs";

const [only, ...filters] = process.argv.slice(2);
installPackages(
  only === undefined || only === "app" ? { ...BROWSER, ...DESKTOP_TOOLS, ...TEST_DISPLAY, ...TEST_CLIENTS } : {},
);

const count = { passed: 0, failed: 0, skipped: 0 };
/**
 * Told at the end, where nobody overlooks it.
 * @type {string[]}
 */
const remarks = [];

if (only === undefined || only === "check") {
  check("format and lint", "@biomejs/biome", "check", "--error-on-warnings");
  for (const side of ["node", "page", "tests"]) check(`types (${side})`, "typescript", "-p", `tsconfig.${side}.json`);
}
if (only === undefined) await runTests("node", "dom", "app");
if (only === "unit") await runTests("node", "dom");
if (only === "app") await runTests("app");

for (const remark of remarks) console.log(remark);
console.log(`${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`);
process.exit(count.failed > 0 || count.passed === 0 ? 1 : 0);

/**
 * @param {string} title
 * @param {string} tool a package with a command
 * @param {...string} args
 */
function check(title, tool, ...args) {
  const [command] = Object.values(readJson(`node_modules/${tool}/package.json`).bin);
  const script = join(root, "node_modules", tool, command);
  const { status } = spawnSync(process.execPath, [script, ...args], { cwd: root, stdio: "inherit" });
  console.log(`${status === 0 ? "✓" : "✗"} ${title}`);
  count[status === 0 ? "passed" : "failed"]++;
  if (status !== 0) remarks.push(`✗ ${title}`);
}

/** @param {...string} project */
async function runTests(...project) {
  // Not before the packages are installed.
  const { startVitest } = await import("vitest/node");
  const { state } = await startVitest("test", filters, { root, watch: false, project });
  const tests = state.getTestModules().flatMap(({ children }) => [...children.allTests()]);
  for (const test of tests) {
    const result = test.result();
    // One that was cut off is still pending.
    count[result.state === "pending" ? "failed" : result.state]++;
    if (result.state !== "passed" || !test.diagnostic()?.retryCount) continue;
    remarks.push(`Passed only at its second try: ${test.module.relativeModuleId} > ${test.fullName}`);
    for (const { stack, message, diff = "" } of result.errors ?? []) remarks.push(`${stack ?? message} ${diff}`);
  }
  // It also counts as failed when it ran nothing, or failed outside any test.
  if (process.exitCode && count.failed === 0) count.failed = 1;
}
