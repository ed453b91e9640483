import { expect, test } from "vitest";
import { ListenerSet } from "./ListenerSet.ts";

test("listeners that throw, leave or arrive during a call don't disturb the rest", () => {
  const heard: string[] = [];
  const listeners = new ListenerSet<[string]>(() => heard.push("error"));
  const listen = (word: string) => heard.push(word);
  listeners.add(() => {
    stop();
    listeners.add(() => heard.push("late"));
    throw new Error("broken");
  });
  const stop = listeners.add(listen);
  listeners.add(listen);
  listeners.emit("hello");
  expect(heard).toEqual(["error", "hello"]);
});
