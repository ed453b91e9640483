import { expect, test } from "vitest";
import { readTaskRequest, toComposerPayload, toTaskRequest } from "./TaskRequest.ts";

const skill = (skillId: string, order: number, fields = {}) => ({
  id: `${skillId}-${order}`,
  skillId,
  order,
  ...fields,
});

test("an older template is read as far as it has a meaning", () => {
  expect(
    readTaskRequest({
      input: null,
      requestedSkills: ["a", "b", { order: 3 }, 7],
      references: ["a note", {}],
      data: { project: { projectPath: "/work/shop" }, context: { files: [{ path: "/no/name" }] }, storeId: "s1" },
    }),
  ).toEqual({
    input: "",
    requestedSkills: [skill("a", 1), skill("b", 2)],
    references: ["a note"],
    data: {
      project: { projectId: "/work/shop", projectName: "shop", projectPath: "/work/shop", bindingMode: "explicit" },
    },
  });
  expect(readTaskRequest(undefined).input).toBe("");
});

test("skills come back where the text names them, the others at its end", () => {
  const wordsOf = (input: string, ...skills: string[]) =>
    toComposerPayload({
      input,
      references: [],
      data: {},
      requestedSkills: skills.map((id, index) => skill(id, index + 1)),
    }).contentParts?.map((part) => (part.type === "skill" ? `[${part.slug}]` : part.type === "text" && part.content));
  expect(wordsOf("用/sync-stock看/sync 。", "sync", "sync-stock", "crm")).toEqual([
    ...["用", "[sync-stock]", "看", "[sync]", " 。", " ", "[crm]"],
  ]);
  expect(wordsOf("/crm and /crm", "crm", "crm")).toEqual(["[crm]", " and ", "[crm]"]);
  expect(wordsOf("", "crm")).toEqual(["[crm]"]);
});

test("what the composer can't show is saved as it was", () => {
  const stored = readTaskRequest({
    input: "Check /crm",
    requestedSkills: [skill("crm", 1, { args: { days: 7 } })],
    references: [{ kind: "url", title: "Fees", locatorType: "url", locator: "https://example.com/fees" }],
    data: {
      context: { files: [{ name: "a.csv", path: "/a.csv", sizeBytes: 7 }, { name: "gone" }] },
      __legacyCron: { payload: { kind: "agentTurn" }, wakeMode: "now" },
    },
  });
  const { requestedSkills, text, data } = toComposerPayload(stored);
  const files = [
    { name: "a.csv", path: "/a.csv" },
    { name: "b.csv", path: "/b.csv" },
  ];
  const shown = { text, requestedSkills, data: { ...data, context: { files } } };
  const [first, pathless] = stored.data.context?.files ?? [];
  expect(toTaskRequest(shown, stored)).toEqual({
    ...stored,
    data: { ...stored.data, context: { files: [first, files[1], pathless] } },
  });
});
