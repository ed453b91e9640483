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

test("a long text doesn't make the notification's window grow over the next one's place", async () => {
  const texts: string[] = [];
  const start = (_program: string, _args: string[], { env }: { env: NodeJS.ProcessEnv }) => {
    texts.push(`${env.YAD_OPTIONS}`);
    return Object.assign(new EventEmitter(), { stdout: new PassThrough(), stderr: new PassThrough() });
  };
  const notifications = new SystemNotifications(Object({ env: { DISPLAY: ":0" }, start }), "Korvane", "");
  notifications.show({ title: "任务已完成", body: "销售额近七天上涨，厨房用品增长最快。".repeat(20) });
  await expect.poll(() => texts.length).toBe(1);
  const lines = texts[0]?.split("\n") ?? [];
  expect(lines).toHaveLength(3);
  for (const line of lines.slice(1)) expect(line.length).toBeLessThan(22);
});
