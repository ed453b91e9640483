import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { ControlParams } from "@korvane/protocol";
import { expect, test } from "vitest";
import { freshHome, signedInAgent } from "../../testing/testAgent.fixture.ts";

const TELEGRAM = { kind: "telegram", id: "tg", name: "Orders bot", telegram: { botToken: "hush-1" } } as const;
const FEISHU = { kind: "feishu", id: "fs", feishu: { appId: "app-1", appSecret: "hush-2" } } as const;

test("a bot's secret is in no answer and in no file", async () => {
  const home = freshHome();
  const { agent, window } = await signedInAgent({ home, recordFolder: home });
  const answers = [
    await window.control("channel", "create", TELEGRAM),
    await window.control("channel", "create", FEISHU),
    await window.control("channel", "update", { id: "tg", telegram: { botToken: "hush-3" } }),
    await window.control("channel", "update", { id: "fs", feishu: { appSecret: "hush-4" } }),
    await window.control("channel", "list", {}),
    await window.control("channel", "update", { id: "tg", telegram: { botToken: "hush-5", pollIntervalMs: 0 } }),
  ];
  expect(answers.map(({ ok }) => ok)).toEqual([true, true, true, true, true, false]);
  expect(JSON.stringify(answers)).not.toContain("hush");
  agent.kill();
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes("hush"))).toEqual([]);
});

test("a patch changes only what it names, and nothing when it is of the other kind", async () => {
  const { window } = await signedInAgent();
  await window.control("channel", "create", { ...TELEGRAM, telegram: { botToken: "hush", allowFrom: ["ann"] } });
  await window.control("channel", "update", {
    id: "tg",
    name: undefined,
    telegram: { requireMention: false, allowFrom: undefined },
  });
  const refusals = [
    await window.control("channel", "update", { id: "tg", name: "Other", feishu: { streaming: false } }),
    await window.control("channel", "create", { ...FEISHU, id: "tg" }),
    await window.control("channel", "delete", { id: "gone" }),
  ];
  expect(refusals).toMatchObject(["INVALID_PARAMS", "INVALID_STATE", "NOT_FOUND"].map((code) => ({ error: { code } })));
  expect(await window.control("channel", "get", { id: "tg" })).toMatchObject({
    data: { name: "Orders bot", connectionStatus: "unknown", telegram: { requireMention: false, allowFrom: ["ann"] } },
  });
});

test("on another machine a channel is in error until its secret is given again", async () => {
  const before = await signedInAgent();
  await before.window.control("channel", "create", TELEGRAM);
  await before.window.control("channel", "create", { ...FEISHU, enabled: false });
  before.agent.kill();
  rmSync(join(before.home, "dev"), { recursive: true });
  const { window } = await signedInAgent({ home: before.home });
  const listed = async (params: ControlParams<"channel", "list">) => {
    const answer = await window.control("channel", "list", params);
    return answer.ok && answer.data.items.map(({ id, connectionStatus }) => `${id} ${connectionStatus}`);
  };

  expect(await listed({})).toEqual(["fs disabled", "tg error"]);
  await window.control("channel", "update", { id: "tg", telegram: { botToken: "hush-again" } });
  expect(await listed({ keyword: "ORDERS", kind: "telegram" })).toEqual(["tg unknown"]);
  expect(await listed({ enabled: false })).toEqual(["fs disabled"]);
  await window.control("channel", "delete", { id: "fs" });
  expect(await listed({ connectionStatus: "disabled" })).toEqual([]);
});
