/*
 * Checks when the signed-in window's code is fetched, with a mock in place of the real module.
 * What links one page to the next is the mark in `localStorage`, so it is cleared before each
 * test, along with the slot and the app state.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { loadSignedInWindow } from "./loadSignedInWindow.ts";
import { shellSlots, useShellSlots } from "./shell/slots/shellSlots.ts";
import { ANONYMOUS_SESSION } from "./shell/state/AppState.ts";
import { useAppStateStore } from "./shell/state/useAppStateStore.ts";

/**
 * `vi.mock` is moved to the top of the module, so what its factory uses is hoisted too.
 */
const fillSignedInSlots = vi.hoisted(() => vi.fn());
vi.mock("./signedInWindow.ts", () => ({ fillSignedInSlots }));

const SESSION = { authenticated: true, accountId: "a1", companyId: "c1" };

beforeEach(() => {
  localStorage.clear();
  fillSignedInSlots.mockReset();
  useShellSlots.setState({ Workbench: undefined });
  useAppStateStore.setState(useAppStateStore.getInitialState(), true);
});

test("the window is fetched with the sign-in, and at once by the next page until somebody signs out", async () => {
  loadSignedInWindow();
  const { completeBootstrap, setSession } = useAppStateStore.getState();
  completeBootstrap();
  // A call that must not come can't be polled for, so pending imports are waited out first.
  await vi.dynamicImportSettled();
  expect(fillSignedInSlots).not.toHaveBeenCalled();
  setSession(SESSION);
  await expect.poll(() => fillSignedInSlots).toHaveBeenCalledOnce();

  // Stands for the next page: a new call has its own `once`, and the stored mark makes it fetch.
  loadSignedInWindow();
  await expect.poll(() => fillSignedInSlots).toHaveBeenCalledTimes(2);
  setSession(ANONYMOUS_SESSION);
  loadSignedInWindow();
  await vi.dynamicImportSettled();
  expect(fillSignedInSlots).toHaveBeenCalledTimes(2);
});

test("a window that can't be fetched says so where it would stand", async () => {
  const error = new Error("Failed to fetch");
  fillSignedInSlots.mockThrow(error);
  loadSignedInWindow();
  const { completeBootstrap, setSession } = useAppStateStore.getState();
  completeBootstrap();
  setSession(SESSION);
  await vi.waitFor(() => expect(shellSlots().Workbench).toThrow(error), 10_000);
});
