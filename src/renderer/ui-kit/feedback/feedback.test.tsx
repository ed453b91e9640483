/*
 * Tests toasts and loading covers together with their timers, on a fake clock that moves when
 * `pass` is called. Toasts from `toast` live in a container on the body, so the tests look that up
 * anew each time instead of keeping the element.
 */
import { act, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Loading } from "./Loading.tsx";
import { Toast, toast } from "./toast.ts";

beforeEach(() => vi.useFakeTimers());
// The container may outlast a test that leaves a toast open, and would bring it into the next.
afterEach(() => {
  vi.useRealTimers();
  container()?.remove();
});

/**
 * Wrapped in `act`, so that what a timer sets is drawn before the next expectation.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const container = () => document.getElementById("toast-container");
/**
 * `void` drops the dismiss function that a toast call returns, so `act` gets no result from it.
 */
const inAct = (work: () => unknown) => act(async () => void work());

test("each toast has its own three seconds, and the container goes with the last", async () => {
  await inAct(() => toast.error("First"));
  await pass(1000);
  await inAct(() => Toast.success({ title: "Second" }));
  expect(container()).toHaveTextContent("FirstSecond");
  expect(screen.getByRole("alert")).toHaveTextContent("First");
  // The clock is now at 3000: the first toast, from 0, is over, while the second, from 1000, lasts
  // until 4000.
  await pass(2000);
  expect(container()).toHaveTextContent(/^Second$/);
  await pass(1000);
  expect(container()).toBeNull();
});

test("a toast without a duration stays until dismissed, and reports that once", async () => {
  const onClose = vi.fn();
  let dismiss = () => {};
  await act(async () => {
    dismiss = toast.warning({ title: "Offline", duration: 0, onClose });
  });
  await pass(60_000);
  expect(container()).toHaveTextContent("Offline");
  await inAct(dismiss);
  // The second call must do nothing, or `onClose` would be counted twice.
  await inAct(dismiss);
  expect([container(), onClose.mock.calls.length]).toEqual([null, 1]);
});

test("a container that other code removed is made anew", async () => {
  await inAct(() => toast.info("Lost"));
  container()?.remove();
  await inAct(() => toast.info("Shown"));
  expect(container()).toHaveTextContent(/^Shown$/);
  // Both toasts end here. The lost one clears its own detached container, not the new one.
  await pass(3000);
});

test("a page's toast keeps its time across renders, and counts afresh when opened again", async () => {
  const closed: string[] = [];
  const page = (open: boolean, name: string) => <Toast open={open} title="Saved" onClose={() => closed.push(name)} />;
  const { rerender } = render(page(true, "first"));
  await pass(2000);
  rerender(page(true, "newest"));
  // 2000 and 1000 ms make up the default 3000, across a render that replaced `onClose`; the newest
  // one is called.
  await pass(1000);
  expect([closed, screen.queryByText("Saved")]).toEqual([["newest"], null]);

  rerender(page(false, "shut"));
  rerender(page(true, "again"));
  await pass(2999);
  expect(screen.getByText("Saved")).toBeVisible();
  // Shut 1 ms before its end, the toast must not report a close later on.
  rerender(page(false, "shut"));
  await pass(5000);
  expect(closed).toEqual(["newest"]);
});

// With three covers, one lies over the siblings in the wrapper and two over the window. "Folded"
// is inert by its own attribute, so it must still be inert when all covers have gone.
test("what lies under covers is inert until the last has gone, also what comes meanwhile", async () => {
  const page = (covers: number, rows: string[]) => (
    <Loading loading={covers > 0}>
      <p inert>Folded</p>
      {rows.map((row) => (
        <p key={row}>{row}</p>
      ))}
      <Loading fullScreen loading={covers > 1} />
      <Loading fullScreen loading={covers > 2} />
    </Loading>
  );
  const { container: app, rerender } = render(page(3, ["First"]));
  const inertAfter = async (covers: number) => {
    await inAct(() => rerender(page(covers, ["First", "Late"])));
    // Gives the covers' MutationObserver its turn to find "Late", which was added beneath them.
    await pass(0);
    return [...document.querySelectorAll("[inert]")].map((element) => (element === app ? "app" : element.textContent));
  };
  // One window cover is left, so the app stays inert although the other has released it.
  expect(await inertAfter(2)).toEqual(["app", "Folded", "First", "Late"]);
  expect(await inertAfter(1)).toEqual(["Folded", "First", "Late"]);
  expect(await inertAfter(0)).toEqual(["Folded"]);
});

test("loading shows only after an unbroken delay, over children that stay mounted", async () => {
  const page = (loading: boolean) => (
    <Loading loading={loading} delay={300}>
      <p>Rows</p>
    </Loading>
  );
  const { rerender } = render(page(true));
  const rows = screen.getByText("Rows");
  await pass(200);
  rerender(page(false));
  rerender(page(true));
  // The 200 ms before the break don't count: after 299 new ones nothing shows, and one more
  // completes the 300.
  await pass(299);
  expect(screen.queryByRole("status")).toBeNull();
  await pass(1);
  expect(screen.getByRole("status")).toHaveTextContent("Loading...");
  expect(rows).toBeInTheDocument();
  // A break also resets a delay that has run out, so the cover doesn't come back at once.
  rerender(page(false));
  rerender(page(true));
  expect(screen.queryByRole("status")).toBeNull();
});
