import { afterEach, expect, test, vi } from "vitest";
import { connectToScriptedBrowser } from "../testing/scriptedBrowser.fixture.ts";
import { isCdpTargetGoneError } from "./CdpError.ts";

afterEach(() => void vi.useRealTimers());

test("answers find their commands in any order, past what is no message", async () => {
  const { connection, socket } = connectToScriptedBrowser();
  const outcomes = Promise.allSettled([
    connection.send("A"),
    connection.send("B", { b: 1 }, "page"),
    connection.send("C"),
    connection.send("D"),
  ]);
  expect(socket.sent.slice(0, 2)).toEqual([
    { id: 1, method: "A", params: {} },
    { id: 2, method: "B", params: { b: 1 }, sessionId: "page" },
  ]);
  for (const noise of ["{", "null", "[]", `{"id":"1"}`, `{"id":99}`]) socket.emit("message", noise);
  socket.deliver({ id: 4, error: {} });
  socket.deliver({ id: 3, error: { code: -32_000, message: "Target closed" } });
  socket.deliver({ id: 2, result: { title: "订单" } });
  socket.deliver({ id: 1 });
  expect(await outcomes).toMatchObject([
    { value: {} },
    { value: { title: "订单" } },
    { reason: { code: -32_000, message: "Target closed" } },
    { reason: { code: undefined, message: "CDP command failed" } },
  ]);
});

test("a command waits five seconds or its own time; a late answer changes nothing", async () => {
  vi.useFakeTimers();
  const { connection, socket } = connectToScriptedBrowser();
  const onFailure = vi.fn();
  connection.send("Page.enable").catch(onFailure);
  const patient = connection.send("Page.navigate", {}, "page", { timeoutMs: 20_000 });
  await vi.advanceTimersByTimeAsync(4999);
  expect(onFailure).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onFailure.mock.calls).toMatchObject([
    [{ code: "CDP_COMMAND_TIMEOUT", message: "CDP command timed out: Page.enable" }],
  ]);
  socket.deliver({ id: 1, result: { late: true } });
  socket.deliver({ id: 2, result: { inTime: true } });
  expect(await patient).toEqual({ inTime: true });
  expect(vi.getTimerCount()).toBe(0);
});

test("a command that can't be sent fails alone, and uses up its id", async () => {
  const { connection, socket } = connectToScriptedBrowser({ Works: () => ({}) });
  vi.spyOn(socket, "send").mockImplementationOnce(() => {
    throw new Error("too long");
  });
  await expect(connection.send("Huge")).rejects.toThrow("too long");
  await expect(connection.send("Unwritable", { count: 1n })).rejects.toThrow("BigInt");
  await connection.send("Works");
  expect(socket.sent).toMatchObject([{ id: 3 }]);
});

test("a session that ends takes only its own commands with it", async () => {
  const { connection, socket } = connectToScriptedBrowser();
  const outcomes = Promise.allSettled([
    connection.send("A", {}, "gone"),
    connection.send("B", {}, "open"),
    connection.send("C"),
  ]);
  socket.event("Target.detachedFromTarget", { sessionId: "gone" });
  for (const id of [1, 2, 3]) socket.deliver({ id });
  expect(await outcomes).toMatchObject([{ reason: { code: "CDP_TARGET_CLOSED" } }, { value: {} }, { value: {} }]);
});

test("every listener hears an event, whatever the ones before it do", async () => {
  const { connection, socket, listenerErrors } = connectToScriptedBrowser();
  const leave = connection.onEvent("E", () => {
    leave();
    throw new Error("A bug");
  });
  const listener = vi.fn();
  connection.onEvent("E", listener);
  socket.event("E", [1]);
  socket.event("E", { a: 1 }, "page");
  expect(listener.mock.calls).toEqual([
    [{}, {}],
    [{ a: 1 }, { sessionId: "page" }],
  ]);
  expect(listenerErrors).toEqual([new Error("A bug")]);
});

test("when the line closes, those who waited hear of it, and the connection is closed, once", async () => {
  const { connection, socket } = connectToScriptedBrowser();
  const [early, late] = [vi.fn(), vi.fn()];
  connection.onClose(early);
  const waiting = connection.send("A");
  socket.close();
  socket.close();
  await expect(waiting).rejects.toMatchObject({ code: "CDP_CONNECTION_CLOSED" });
  connection.onClose(late);
  expect(late).not.toHaveBeenCalled();
  await expect(connection.send("B")).rejects.toMatchObject({ code: "CDP_CONNECTION_CLOSED" });
  expect([early.mock.calls.length, late.mock.calls.length, socket.sent.length]).toEqual([1, 1, 1]);
});

test.each([
  [new Error("No target with given id found"), true],
  [new Error("Session with given id not found."), true],
  [new Error("session not found"), true],
  [new Error("Cannot find context with specified id"), true],
  [new Error("Session storage key not found"), false],
  [new Error("CDP command timed out: Page.enable"), false],
  ["Target closed", false],
])("%s means that the target is gone: %s", (error, isGone) => {
  expect(isCdpTargetGoneError(error)).toBe(isGone);
});
