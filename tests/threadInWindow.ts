// biome-ignore-all lint/performance/useDomNodeTextContent: only what is rendered can be read and clicked
import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";
import { THREAD } from "./panelInWindow.ts";

/** Each of the user's messages, and each turn of the agent. */
export const THREAD_ROWS = `${THREAD} [role=log] > *`;

/** What each row reads, on one line. */
export function threadRows(page: TestPage): Promise<string[]> {
  const read = (rows: string) =>
    [...document.querySelectorAll<HTMLElement>(rows)].map(({ innerText }) => innerText.replace(/\s+/g, " ").trim());
  return page.evaluate(read, THREAD_ROWS).catch(() => []);
}

export async function expectLastRow(page: TestPage, expected: RegExp): Promise<void> {
  await expect.poll(async () => (await threadRows(page)).at(-1) ?? "").toMatch(expected);
}

/** Clicks, with the mouse, the last enabled control in `scope` that has this name or holds this text. */
export async function pressControl(page: TestPage, name: string, scope = "body"): Promise<void> {
  const mark = (wanted: string, within: string) => {
    document.querySelector("[data-test-target]")?.removeAttribute("data-test-target");
    const controls = [...document.querySelectorAll<HTMLElement>(`${within} :is(button:enabled, a, [role=menuitem])`)];
    const control = controls
      .filter((candidate) => candidate.checkVisibility())
      .findLast(({ ariaLabel, innerText }) => (ariaLabel ? ariaLabel === wanted : innerText.includes(wanted)));
    control?.scrollIntoView({ block: "nearest" });
    return control?.toggleAttribute("data-test-target") ?? `No control is called "${wanted}"`;
  };
  await expect.poll(() => page.evaluate(mark, name, scope)).toBe(true);
  await page.click("[data-test-target]");
}

/** Loads the page anew and opens the newest session. The window must be wide enough to list the sessions. */
export async function reloadAndOpen(page: TestPage): Promise<void> {
  await page.reload();
  await page.click("nav li button[title]");
}
