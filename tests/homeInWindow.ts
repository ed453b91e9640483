/*
 * Holds the selectors of the home page and of its template form, and the steps that open a
 * template and choose from a field's list. A template has to be open before a field is used, since
 * fields are looked up inside the dialog.
 */
import type { TestPage } from "@korvane/shell/testing";
import { clickOn } from "./onScreen.ts";
import { pressControl } from "./threadInWindow.ts";

export const HOME = "[data-slot=home]";
export const HOME_FIELD = `${HOME} [role=textbox][contenteditable=true]`;
export const FORM = "[data-slot=dialog-popup]";
/** By the token that the field fills. */
export const formField = (token: string) => `${FORM} [data-field="${token}"]`;

export async function openTemplate(page: TestPage, category: string, title: string): Promise<void> {
  const card = `${HOME} article[aria-label="${title}"]`;
  await page.waitFor(`${HOME} article`);
  // The chip may lie outside the visible part of its row. It is centred without a smooth scroll,
  // so the click that follows doesn't aim at something that still moves.
  await page.evaluate((label: string) => {
    const chip = [...document.querySelectorAll("button[aria-pressed]")].find((it) => it.textContent === label);
    chip?.scrollIntoView({ behavior: "instant", block: "nearest", inline: "center" });
  }, category);
  await clickOn(page, category);
  await page.waitFor(card);
  await page.evaluate((wanted: string) => document.querySelector(wanted)?.scrollIntoView({ block: "nearest" }), card);
  await page.movePointer(card);
  await page.click(`${card} button`);
  await page.waitFor(FORM);
}

/** Opens the field's list, and clicks the row that holds the text. */
export async function chooseOption(page: TestPage, token: string, text: string): Promise<void> {
  await page.click(`${formField(token)} [role=combobox]:not([aria-disabled=true])`);
  await pressControl(page, text, "[role=listbox]");
}
