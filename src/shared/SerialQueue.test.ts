import { expect, test } from "vitest";
import { SerialQueue } from "./SerialQueue.ts";

test("work waits for its own key only, and runs after a failure", async () => {
  const queue = new SerialQueue();
  const order: string[] = [];
  const slow = queue.run("a", async () => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    order.push("a1");
    throw new Error("failed");
  });
  const next = queue.run("a", () => order.push("a2"));
  void queue.run("b", () => order.push("b1"));
  await expect(slow).rejects.toThrow("failed");
  await next;
  expect(order).toEqual(["b1", "a1", "a2"]);
});
