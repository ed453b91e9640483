/*
 * Drives a shop's pages in the browser of the store "s1", through the same store tools for every
 * step. A step either navigates or evaluates an expression in the page, and an evaluated step is
 * repeated until it yields something truthy. The sign-in chains such steps, so each waits for the
 * page to which the click before it leads, and ends with the name that the shop shows.
 */
import { expect } from "vitest";
import type { Korvane } from "./launchKorvane.ts";
import { runStoreTool } from "./storesInWindow.ts";

const SHOP = "https://sellercentral.amazon.com";
const SLOW = { timeout: 30_000 };

export async function visitShop({ page }: Korvane, path: string): Promise<void> {
  await runStoreTool(page, "s1", "browser_navigate", { url: `${SHOP}${path}` });
}

/** Waits for the element, since the page may still be loading. */
export async function inShop({ page }: Korvane, selector: string, action: string) {
  // Both are pasted in as text, so a selector can't hold a double quote. An action must end in a
  // truthy value, or it is run again at the next poll.
  const expression = `(() => { const found = document.querySelector("${selector}"); return found && (${action}); })()`;
  let result: unknown;
  const run = async () => {
    result = await runStoreTool(page, "s1", "browser_evaluate", { expression });
    return result;
  };
  await expect.poll(run, SLOW).toBeTruthy();
  return result;
}

export async function signInToShop(app: Korvane, account = "ann@example.com") {
  // The click waits for a timer, so that the evaluation can return before the page goes. The
  // timer's id is truthy, which ends the poll.
  const submit = `setTimeout(() => document.querySelector("#submit").click())`;
  // As the shop's own button does. The plain address leads on whoever is signed in.
  await visitShop(app, "/ap/signin?other");
  await inShop(
    app,
    "#password",
    `found.value = "local", found.dispatchEvent(new Event("input", { bubbles: true })),
    document.querySelector("#account").value = "${account}", ${submit}`,
  );
  await inShop(app, "#code", `found.value = "123456", ${submit}`);
  return inShop(app, "#who", "found.textContent");
}

export async function whoIsInShop(app: Korvane) {
  await visitShop(app, "/");
  return inShop(app, "#who", "found.textContent");
}
