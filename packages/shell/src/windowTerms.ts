import type { WindowOptions } from "./api/windows.ts";
import { PAGE_ORIGIN } from "./pageOrigin.ts";

// What the real window and its in-memory double must say alike.

export function addressOf({ page, query }: WindowOptions): string {
  const address = new URL(page, PAGE_ORIGIN);
  address.search = new URLSearchParams(query).toString();
  return address.href;
}

export function destroyedWindowError(): Error {
  return Object.assign(new Error("The window is destroyed."), { code: "WINDOW_DESTROYED" });
}
