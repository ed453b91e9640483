import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { SystemNotifications } from "./SystemNotifications.ts";

test("a notification shows all that it says, and never covers another that is still there", async () => {
  const body = `${"A program is missing. ".repeat(40)}Run: sudo apt-get install xdg-utils`;
  const popups: EventEmitter[] = [];
  const texts: string[] = [];
  const corners: string[] = [];
  const start = (_program: string, args: string[]) => {
    corners.push(`${args.find((arg) => arg.startsWith("--geometry="))}`);
    const stdin = { end: (text: string) => texts.push(text) };
    popups.push(Object.assign(new EventEmitter(), { stdin, stdout: new PassThrough(), stderr: new PassThrough() }));
    return popups.at(-1);
  };
  const notifications = new SystemNotifications(Object({ env: { DISPLAY: ":0" }, start }), "Korvane", "");
  const show = async () => {
    const { length } = popups;
    notifications.show({ title: "Stock", body });
    await expect.poll(() => popups.length).toBe(length + 1);
  };
  for (const _first of [1, 2]) await show();
  expect(texts[0]).toContain(body);
  popups[0]?.emit("close", 1);
  await show();
  expect(corners[2]).toBe(corners[0]);
  expect(corners[1]).not.toBe(corners[0]);
});
