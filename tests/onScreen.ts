// biome-ignore-all lint/performance/useDomNodeTextContent: only what is rendered can be read and clicked
import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";

/** All that the user can read in the window; nothing while the page is loading. */
export function screenText(page: TestPage): Promise<string> {
  return page.evaluate(() => document.body.innerText).catch(() => "");
}

export async function untilShown(page: TestPage, text: string): Promise<void> {
  await expect.poll(async () => (await textOnceIn(page, "body", text).catch(() => "")) ?? "").toContain(text);
}

/**
 * What can be read in the first such element, as soon as `text` is there, or after a second without it; null while there
 * is no such element, or it isn't shown. Asked from here again and again, each look would go through four processes.
 */
export async function textOnceIn(page: TestPage, selector: string, text: string): Promise<string | null> {
  const look = async (where: string, wanted: string) => {
    for (const deadline = performance.now() + 1000; ; ) {
      const element = document.querySelector<HTMLElement>(where);
      const shown = element?.checkVisibility() ? element.innerText : null;
      if (shown?.includes(wanted) || performance.now() > deadline) return shown;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  return page.evaluate(look, selector, text);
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
