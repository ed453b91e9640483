/*
 * Shows that the check passes on the sign-in screen and also that it can fail.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { untilShown } from "./onScreen.ts";

test("the sign-in screen has no accessibility fault, until one is put there", async () => {
  const { page } = await launchKorvane();
  await untilShown(page, "Sign in");
  expect(await accessibilityFaults(page)).toEqual([]);
  // A button without text has no accessible name, which axe-core reports as `button-name`.
  await page.evaluate(() => void document.querySelector("main")?.append(document.createElement("button")));
  expect(await accessibilityFaults(page)).toEqual([expect.stringMatching(/^button-name: <button>/)]);
});
