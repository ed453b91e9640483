import { expect, test, vi } from "vitest";
import { createPlanDocumentQueue } from "./planDocumentClient.ts";

const planOf = (sessionId: string, sourceMessageId = "m1") => ({ sessionId, sourceMessageId });

function planFiles() {
  const files = new Map([["s1", "as proposed"]]);
  const write = vi.fn(async (sessionId: string, markdown: string) => void files.set(sessionId, markdown));
  const read = async (sessionId: string) => ({ markdown: files.get(sessionId) ?? "" });
  return { files, write, client: createPlanDocumentQueue(() => ({ read, write })) };
}

test("a slow write holds back its session's later writes, reads and decisions, and no other session's", async () => {
  const { files, write, client } = planFiles();
  const slow = Promise.withResolvers<undefined>();
  write.mockImplementationOnce(() => slow.promise);
  void client.queueWrite(planOf("s1"), "first");
  const whenDecided = client.waitForWrites(planOf("s1")).then(() => files.get("s1"));
  void client.queueWrite(planOf("s1"), "second");
  const read = client.read(planOf("s1"));

  await client.queueWrite(planOf("s2"), "other");
  expect(write.mock.calls.map(([, markdown]) => markdown)).toEqual(["first", "other"]);
  slow.resolve(undefined);
  expect([await read, await whenDecided]).toEqual([{ markdown: "second" }, "second"]);
});

test("text that could not be written can still be read, and each decision tries to write it again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { files, write, client } = planFiles();
  write.mockRejectedValueOnce(new Error("ENOSPC")).mockRejectedValueOnce(new Error("ENOSPC"));

  await expect(client.queueWrite(planOf("s1"), "edited")).rejects.toThrow("ENOSPC");
  expect(await client.read(planOf("s1"))).toEqual({ markdown: "edited", isUnsaved: true });
  await expect(client.waitForWrites(planOf("s1"))).rejects.toThrow("ENOSPC");
  await client.waitForWrites(planOf("s1"));
  expect(files.get("s1")).toBe("edited");

  files.set("s1", "revised by the agent");
  expect(await client.read(planOf("s1"))).toEqual({ markdown: "revised by the agent" });
});

test("an edit that couldn't be saved never replaces the session's next plan", async () => {
  const { files, write, client } = planFiles();
  vi.spyOn(console, "error").mockImplementation(() => {});
  write.mockRejectedValueOnce(new Error("ENOSPC"));
  await expect(client.queueWrite(planOf("s1"), "edited")).rejects.toThrow("ENOSPC");
  files.set("s1", "revised");
  await client.waitForWrites(planOf("s1", "m2"));
  expect(await client.read(planOf("s1", "m2"))).toEqual({ markdown: "revised" });
});
