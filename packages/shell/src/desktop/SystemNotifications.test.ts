import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { SystemNotifications } from "./SystemNotifications.ts";

test("a notification never covers another that is still there", async () => {
  const popups: EventEmitter[] = [];
  const corners: string[] = [];
  const start = (_program: string, args: string[]) => {
    corners.push(`${args.find((arg) => arg.startsWith("--geometry="))}`);
    popups.push(Object.assign(new EventEmitter(), { stdout: new PassThrough(), stderr: new PassThrough() }));
    return popups.at(-1);
  };
  const notifications = new SystemNotifications(Object({ env: { DISPLAY: ":0" }, start }), "Korvane", "");
  const show = async () => {
    const { length } = popups;
    notifications.show({ title: "Stock", body: "Low" });
    await expect.poll(() => popups.length).toBe(length + 1);
  };
  for (const _first of [1, 2]) await show();
  popups[0]?.emit("close", 1);
  await show();
  expect(corners[2]).toBe(corners[0]);
  expect(corners[1]).not.toBe(corners[0]);
});
