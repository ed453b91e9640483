// @vitest-environment jsdom
import { expect, test, vi } from "vitest";

/** The simulated page takes no window of the test's. */
class Press extends MouseEvent {
  constructor(type: string, kind: MouseEventInit) {
    super(type, { ...kind, view: null });
  }
}

test("a press by script is judged like a real one, though another script makes it", async () => {
  const { guardInput, endGuard } = await import("./inputGuard.page.ts");
  vi.resetModules();
  const { pressByScript } = await import("./pressByScript.page.ts");
  document.body.innerHTML = "<button>Refund</button>";
  const [button] = document.querySelectorAll("button");
  const clicked = vi.fn();
  button?.addEventListener("click", clicked);
  Object.assign(document, { hasFocus: () => false, elementFromPoint: () => button });
  vi.stubGlobal("PointerEvent", Press);
  vi.stubGlobal("MouseEvent", Press);
  guardInput(() => {
    throw new Error("another order");
  });
  for (const type of ["mousePressed", "mouseReleased"] as const) {
    pressByScript({ type, x: 1, y: 1, button: "left", clickCount: 1 });
  }
  expect([endGuard(), clicked.mock.calls]).toEqual(["another order", []]);
});
