// biome-ignore-all lint/performance/useDomNodeTextContent: only what is rendered can be read and clicked
import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";

/** All that the user can read in the window; nothing while the page is loading. */
export function screenText(page: TestPage): Promise<string> {
  return page.evaluate(() => document.body.innerText).catch(() => "");
}

export async function untilShown(page: TestPage, text: string): Promise<void> {
  await expect.poll(() => screenText(page)).toContain(text);
}

export async function untilGone(page: TestPage, text: string): Promise<void> {
  await expect.poll(() => screenText(page)).not.toContain(text);
}

/** Clicks, with the mouse, the enabled button, link or menu item that reads exactly this. */
export async function clickOn(page: TestPage, text: string): Promise<void> {
  const mark = (wanted: string) => {
    document.querySelector("[data-test-target]")?.removeAttribute("data-test-target");
    const controls = [...document.querySelectorAll<HTMLElement>("button:enabled, a, [role=menuitem]")];
    const control = controls.findLast(({ innerText }) => innerText.trim() === wanted);
    return control?.toggleAttribute("data-test-target") ?? `Nothing to click reads "${wanted}"`;
  };
  await expect.poll(() => page.evaluate(mark, text)).toBe(true);
  await page.click("[data-test-target]");
}
