/*
 * Checks that ports keep their order across a late start, a send and a close. Delivery inside the
 * process waits for a microtask, so two tests poll; the frames of a port that is sent are written
 * at once and can be compared directly.
 */
import { expect, test } from "vitest";
import type { Port } from "../api/port.ts";
import { createChannel, PortRouter } from "./PortRouter.ts";

function listenTo(port: Port): unknown[] {
  const heard: unknown[] = [];
  port.on("close", () => heard.push("closed"));
  port.on("message", (data) => heard.push(data));
  return heard;
}

test("a port keeps its messages until it is started, and tells of the close after them", async () => {
  const [first, second] = createChannel();
  first.postMessage(1);
  first.close();
  first.postMessage("too late");
  // Lets the planned delivery run while `second` still waits: it must leave 1 in the inbox and
  // hold back the close.
  await Promise.resolve();
  const heard = listenTo(second);
  await expect.poll(() => heard).toEqual([1, "closed"]);
});

test("a port that is sent on takes along what it holds, its close too, and can't be sent again", () => {
  const lines: string[] = [];
  const router = new PortRouter((line) => lines.push(line));
  const [kept, sent] = createChannel();
  kept.postMessage("early");
  kept.close();
  router.sendMessage("null", sent);
  // The message goes first, since it makes id 1 known to the other side, whose router drops frames
  // of unknown ids.
  expect(lines).toEqual(["message 1 null", 'port-message 1 "early"', "port-close 1 "]);
  expect(() => router.sendMessage("null", sent)).toThrow("only once");
});

test("a port that is sent to a process that is gone closes", async () => {
  const router = new PortRouter(() => {});
  const [kept, sent] = createChannel();
  const heard = listenTo(kept);
  router.close();
  router.sendMessage("null", sent);
  await expect.poll(() => heard).toEqual(["closed"]);
});
