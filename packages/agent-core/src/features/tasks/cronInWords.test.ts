import { expect, test } from "vitest";
import { wordingFor } from "../../ground/model/wording.ts";
import { cronInWords } from "./cronInWords.ts";

test.each([
  ["0 9 * * mon-fri", "Weekdays at 09:00"],
  ["0 9 * * 1,3,5,6", "Every Mon/Wed/Fri/Sat at 09:00"],
  ["0 9,18 * * *", "Daily at 09:00, Daily at 18:00"],
  ["*/30 * * * *", "Every 30 minutes"],
  ["0 9 11 1 *", "Every year on 11 January at 09:00"],
  ["*/45 * * * *", "*/45 * * * *"],
  ["0 9 1 jan-mar *", "0 9 1 jan-mar *"],
])("%s is asked about as “%s”", (cron, words) => {
  expect(cronInWords(cron, wordingFor("en"))).toBe(words);
});
