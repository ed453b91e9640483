// Makes the file that KORVANE_LAST_TESTS names once half of the test files are done. The long ones come first, so the
// others take a few seconds.
import { writeFileSync } from "node:fs";

export default class LastTests {
  #left = 0;

  /** @param {readonly unknown[]} files */
  onTestRunStart(files) {
    this.#left = files.length / 2;
  }

  onTestModuleEnd() {
    this.#left--;
    const file = process.env.KORVANE_LAST_TESTS;
    if (file && this.#left <= 0) writeFileSync(file, "");
  }
}
