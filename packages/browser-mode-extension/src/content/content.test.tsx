/*
 * Starts the content script against a stubbed worker that refuses the first message of each type,
 * and expects the language on the root all the same.
 */
import { expect, test, vi } from "vitest";

test("a browser's first page takes the application's language, though the worker doesn't listen yet", async () => {
  const refusal = new Error("Receiving end does not exist");
  const sendMessage = vi.fn(async ({ type }: { type: string }) => {
    // The mock has already recorded the current call, so the first of a type counts 1.
    const isFirstTime = sendMessage.mock.calls.filter(([sent]) => sent.type === type).length === 1;
    if (isFirstTime) throw refusal;
    return type === "ask-language" ? "zh-CN" : null;
  });
  vi.stubGlobal("chrome", { runtime: { sendMessage, onMessage: { addListener: () => {} } } });
  const root = document.documentElement;
  root.setAttribute("data-kv-language", "");
  // Imported only now, because the chrome module reads the global as it loads.
  const { default: startInPage } = await import("./content.ts");
  startInPage();
  await expect.poll(() => root.getAttribute("data-kv-language")).toBe("zh-CN");
});
