/*
 * Tests which senders the registry serves, and for how long. `openRegistry` registers one request
 * and one one-way channel on a test shell, and returns functions that use them as a page, with
 * parts of the sender replaced at will.
 */
import type { Sender } from "@korvane/shell";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { IpcRegistry } from "./IpcRegistry.ts";

function openRegistry() {
  const shell = createTestShell({ bridges: { "main.js": () => {} } });
  shell.windows.create({ page: "index.html", bridge: "main.js", width: 800, height: 600 });
  const heard = vi.fn();
  // The failing clean-up is added first, so `dispose` meets it before those that take the two
  // channels down.
  const registry = new IpcRegistry(shell.channels)
    .addCleanup(() => {
      throw new Error("One clean-up must not keep the others from running");
    })
    .handle("system:get-locale", () => "en-US")
    .on("window:minimize", heard);
  const page = shell.test.page();
  return {
    registry,
    ask: (from?: Partial<Sender>) => page.raw("system:get-locale", [], from),
    // Whether a message got through is read from `heard`, so a rejection here mustn't end the
    // test.
    tell: (from?: Partial<Sender>) => Promise.allSettled([page.raw("window:minimize", [], from)]),
    heard,
  };
}

test("the application's page is served until the registry is disposed", async () => {
  const { registry, ask, tell, heard } = openRegistry();
  expect(await ask({ url: "https://app.invalid/index.html?browserTrafficMonitor=1" })).toBe("en-US");
  await tell();

  registry.dispose();
  await expect(ask()).rejects.toThrow("No handler registered");
  await tell();
  // Told twice, heard once: the second message came after `dispose`.
  expect(heard).toHaveBeenCalledOnce();
});

// Each row spoils one property of a valid sender. The first two addresses lengthen the host and
// the file name, which a mere comparison of beginnings would let pass.
test.each<Partial<Sender>>([
  { isMainFrame: false },
  { window: null },
  { url: "https://app.invalid.example.com/index.html" },
  { url: "https://app.invalid/index.html.evil" },
  { url: "https://app.invalid/tray-hover.html" },
])("a sender with %j is neither answered nor heard", async (from) => {
  const { ask, tell, heard } = openRegistry();
  await expect(ask(from)).rejects.toMatchObject({ code: "UNAUTHORIZED_SENDER" });
  await tell(from);
  expect(heard).not.toHaveBeenCalled();
});
