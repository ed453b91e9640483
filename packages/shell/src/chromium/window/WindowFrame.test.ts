import { setImmediate as settled } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { NativeWindow } from "./NativeWindow.ts";
import { WindowFrame } from "./WindowFrame.ts";

test("a window that its desktop keeps in a narrow half is asked to grow only once", async () => {
  const half = { left: 0, top: 0, width: 683, height: 700, windowState: "normal" };
  const window = { setBounds: vi.fn(async () => {}), read: async () => half };
  const size = { width: 960, height: 700, minWidth: 800, minHeight: 600 };
  const frame = new WindowFrame({ page: "", bridge: "", ...size }, vi.fn());
  await frame.attach(window as Partial<NativeWindow> as NativeWindow);
  for (let ping = 0; ping < 3; ping++) {
    frame.refresh();
    await settled();
  }
  expect(window.setBounds.mock.calls).toEqual([[{ width: 960, height: 700 }], [{ width: 800, height: 700 }]]);
});
