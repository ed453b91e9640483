import type { TestPage } from "@korvane/shell/testing";
import { expect } from "vitest";
import { ASSISTANT, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { type Korvane, type KorvaneOptions, launchKorvane } from "./launchKorvane.ts";
import { clickOn, textOnceIn } from "./onScreen.ts";

export const THREAD = `${ASSISTANT} [data-slot=thread]`;
export const CARD = `${ASSISTANT} [data-slot=decision-card]`;
export const SHOWN_TAB = "[data-slot=tab-bar] [role=tab][aria-selected=true]";
export const sessionRow = (title: string) => `nav[aria-label="Sessions"] button[title="${title}" i]`;

/** Signed in, with a quick agent that takes faults, the session list open and the chat at its narrowest. */
export async function launchWithPanel({ env, ...options }: KorvaneOptions = {}): Promise<Korvane> {
  const agent = { KORVANE_AGENT_SPEED: "0.1", KORVANE_AGENT_FAULTS: "1" };
  const app = await launchKorvane({ signIn: true, ...options, env: { ...agent, ...env } });
  await app.page.waitFor(MESSAGE_FIELD);
  await app.page.resize(1525, 800);
  return app;
}

/** What can be read in the first such element; null while there is none, or it isn't shown. */
export function textOf(page: TestPage, selector: string): Promise<string | null> {
  return page.evaluate((wanted: string) => {
    const element = document.querySelector<HTMLElement>(wanted);
    // biome-ignore lint/performance/useDomNodeTextContent: only what is rendered can be read
    return element?.checkVisibility() ? element.innerText : null;
  }, selector);
}

export async function untilReads(page: TestPage, selector: string, text: string): Promise<void> {
  await expect.poll(async () => (await textOnceIn(page, selector, text)) ?? "").toContain(text);
}

/** In the menu of a session's row. */
export async function chooseInMenu(page: TestPage, title: string, item: string): Promise<void> {
  await page.click(`${sessionRow(title)} + button`);
  await clickOn(page, item);
}

export async function sendInNewSession(page: TestPage, text: string): Promise<void> {
  await page.click(`${ASSISTANT} button[aria-label="New session"]`);
  await untilReads(page, `${ASSISTANT} header`, "New session");
  await sendFromComposer(page, text);
}

export const focusedName = (page: TestPage): Promise<string> =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent ?? "");
