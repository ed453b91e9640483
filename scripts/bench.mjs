// Runs every *.bench.ts (or those whose path holds one of the arguments), one after the other, and prints one table.
// A file's default export is an async function that returns its figures:
//   { what, value, unit, yardstick?: { what, value }, goal? }
// With a yardstick the goal is the highest ratio to it, without one the highest value. Goals are looked at; they fail nothing.
import { fork } from "node:child_process";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { filesIn, root } from "./project.mjs";
import { BROWSER, installPackages, runScript } from "./setup.mjs";

/** @typedef {{ what: string, value: number, unit: string, yardstick?: { what: string, value: number }, goal?: number }} Figure */

installPackages(BROWSER);
runScript("build.mjs");

const filters = process.argv.slice(2);
const files = filesIn("packages", "src", "tests")
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => filters.length === 0 || filters.some((filter) => file.includes(filter)));

const rows = [["what", "measured", "yardstick", "ratio", "goal"]];
const leftOut = [];
for (const file of files) {
  console.log(`Measuring ${file}…`);
  const figures = await measure(file);
  if (!figures) process.exitCode = 1;
  for (const figure of figures ?? []) {
    if (isMeasured(figure)) rows.push(toRow(figure));
    else leftOut.push(figure.what);
  }
}
printTable(rows);
if (leftOut.length > 0) console.log(`\nLeft out, for the reason given above:\n- ${leftOut.join("\n- ")}`);

/**
 * Each file gets a fresh process, so that none inherits another's heap.
 * @param {string} file
 * @returns {Promise<Figure[] | undefined>}
 */
function measure(file) {
  const child = fork(join(root, "scripts/benchProcess.mjs"), [pathToFileURL(join(root, file)).href], {
    cwd: root,
    execArgv: ["--expose-gc", "--import", pathToFileURL(join(root, "scripts/typescript.mjs")).href],
  });
  return new Promise((resolve) => {
    /** @type {Figure[] | undefined} */
    let figures;
    child.on("message", (message) => {
      figures = /** @type {Figure[]} */ (message);
    });
    child.on("close", () => resolve(figures));
  });
}

/**
 * A file can't always measure what it would like to, and then gives no number.
 * @param {Figure} figure
 */
function isMeasured({ value, yardstick }) {
  return Number.isFinite(value) && (!yardstick || Number.isFinite(yardstick.value));
}

/** @param {Figure} figure */
function toRow({ what, value, unit, yardstick, goal }) {
  const round = (/** @type {number} */ number) => String(Number(number.toPrecision(3)));
  const judged = yardstick ? value / yardstick.value : value;
  return [
    what,
    `${round(value)} ${unit}`,
    yardstick ? `${round(yardstick.value)} ${unit} (${yardstick.what})` : "",
    yardstick ? `${judged.toFixed(2)} ×` : "",
    goal === undefined ? "" : `≤ ${goal} ${yardstick ? "×" : unit} ${judged <= goal ? "met" : "MISSED"}`,
  ];
}

/** @param {string[][]} table */
function printTable(table) {
  const width = (/** @type {number} */ column) => Math.max(...table.map((row) => row[column]?.length ?? 0));
  console.log();
  for (const row of table) console.log(`| ${row.map((cell, column) => cell.padEnd(width(column))).join(" | ")} |`);
}
