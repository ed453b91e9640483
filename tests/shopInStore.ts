import { expect } from "vitest";
import type { Korvane } from "./launchKorvane.ts";
import { runStoreTool } from "./storesInWindow.ts";

const SLOW = { timeout: 30_000 };

export async function visitShop({ page, services }: Korvane, path: string, storeId = "s1"): Promise<void> {
  const { href } = new URL(path, services.state().stores[storeId]?.loginUrl);
  await runStoreTool(page, storeId, "browser_navigate", { url: href });
}

/** Waits for the element, since the page may still be loading. */
export async function inShop({ page }: Korvane, selector: string, action: string, storeId = "s1") {
  const expression = `(() => { const found = document.querySelector("${selector}"); return found && (${action}); })()`;
  let result: unknown;
  const run = async () => {
    result = await runStoreTool(page, storeId, "browser_evaluate", { expression });
    return result;
  };
  await expect.poll(run, SLOW).toBeTruthy();
  return result;
}

export async function signInToShop(app: Korvane, account = "ann@example.com", storeId = "s1") {
  const submit = `setTimeout(() => document.querySelector("#submit").click())`;
  await visitShop(app, "/ap/signin", storeId);
  await inShop(
    app,
    "#password",
    `found.value = "local", document.querySelector("#account").value = "${account}", ${submit}`,
    storeId,
  );
  await inShop(app, "#code", `found.value = "123456", ${submit}`, storeId);
  return inShop(app, "#who", "found.textContent", storeId);
}

export async function whoIsInShop(app: Korvane, storeId = "s1") {
  await visitShop(app, "/", storeId);
  return inShop(app, "#who", "found.textContent", storeId);
}
