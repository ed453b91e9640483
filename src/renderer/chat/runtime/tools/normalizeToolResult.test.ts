import { expect, test } from "vitest";
import { normalizeToolResult } from "./normalizeToolResult.ts";

const failure = JSON.stringify({ ok: false, error: { code: "DENIED" }, data: [1] });

test.each([
  [
    "a failure in JSON text",
    { output: failure },
    { status: "error", errorText: "DENIED", presentation: null, content: failure },
  ],
  [
    "a failure with a summary only",
    { ok: false, displayText: "No access" },
    { status: "error", errorText: "No access" },
  ],
  ["a bare list", { output: [1], ok: true }, { status: "success", presentation: null }],
  ["a list as data", { output: { data: [1] } }, { presentation: { version: 1, kind: "list", data: [1] } }],
  ["a record as data", { output: { data: { content: "Hi" } } }, { content: "Hi", presentation: { kind: "key-value" } }],
  [
    "a presentation of an unknown kind",
    { output: { data: 3 }, presentation: { version: 1, kind: "map", data: 0 } },
    { presentation: { kind: "receipt" } },
  ],
  [
    "its own fields first, empty ones too",
    { ok: true, displayText: "", output: { ok: false, displayText: "Done" } },
    { status: "success", summary: "" },
  ],
])("%s", (_case, result, expected) => {
  expect(normalizeToolResult(result)).toMatchObject(expected);
});

test("only whole records count as output files", () => {
  const partial = {
    artifactId: "a",
    turnId: "t",
    fileName: "a.csv",
    status: "ready",
    createdAt: "now",
    updatedAt: "now",
    mimeType: null,
    sizeBytes: null,
    filePath: null,
    downloadUrl: null,
    errorCode: null,
    errorMessage: null,
  };
  const whole = { ...partial, previewUrl: null, origin: "tool" };
  expect(normalizeToolResult({ output: { artifacts: [partial, whole] } }).artifacts).toEqual([whole]);
  expect(normalizeToolResult({ artifacts: [partial] })).not.toHaveProperty("artifacts");
});
