// Makes the file that KORVANE_LAST_TESTS names as soon as so few test files are left that much of the machine is idle.
import { writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";

export default class LastTests {
  #left = 0;

  /** @param {readonly unknown[]} files */
  onTestRunStart(files) {
    this.#left = files.length;
  }

  onTestModuleEnd() {
    this.#left--;
    const file = process.env.KORVANE_LAST_TESTS;
    if (file && this.#left <= availableParallelism() / 2) writeFileSync(file, "");
  }
}
