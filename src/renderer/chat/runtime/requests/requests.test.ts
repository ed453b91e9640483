import { ChatRequestMessage, checked } from "@korvane/protocol";
import { expect, test } from "vitest";
import { buildChatRequest } from "./buildChatRequest.ts";
import { buildMessageDisplayText } from "./buildMessageDisplayText.ts";
import type { ChatSendPayload } from "./ChatSendPayload.ts";

const references: ChatSendPayload["references"] = [
  { id: "f", kind: "input_file", title: "a.csv", locatorType: "filePath", locator: "/a.csv" },
];
const requestedSkills = [{ id: "s", skillId: "report", order: 1 }];
const full: ChatSendPayload = {
  text: "Hi",
  isPasted: true,
  data: {},
  contentParts: [{ type: "text", content: "Hi" }],
  references,
  requestedSkills,
  modelRef: " m ",
  modelDisplayName: " ",
  authorizationPreference: "auto_execute",
  waitingVersion: 2,
  answers: [],
  regenerateFromTurnId: "t",
  sentAt: 1,
};

test.each([
  [undefined, {}, { input: "Hi", references, requestedSkills, authorizationPreference: "auto_execute" }],
  ["s", { requestKind: "edit_resubmit" }, { input: "Hi", references, requestedSkills }],
  ["s", { requestKind: "regenerate" }, { input: null, regenerateFromTurnId: "t" }],
  [
    "s",
    { requestKind: "approval_response", waitingId: "w" },
    { input: null, references, requestedSkills, waitingVersion: 2 },
  ],
] as const)("a request in session %s with %o carries what its kind allows", (sessionId, kind, expected) => {
  const request = buildChatRequest({ requestId: "r", sessionId, payload: { ...full, ...kind } });
  const always = {
    type: "chat-request",
    requestId: "r",
    sessionId,
    modelRef: "m",
    modelDisplayName: "m",
    isPasted: true,
    data: {},
  };
  expect(checked(ChatRequestMessage, request)).toEqual({ ...always, ...kind, ...expected });
});

test.each<[Partial<ChatSendPayload>, string]>([
  [
    {
      references,
      contentParts: [
        { type: "skill", id: "s", skillId: "report", slug: "report" },
        { type: "text", content: " on " },
        { type: "fileRef", referenceId: "f" },
        { type: "fileRef", referenceId: "gone" },
      ],
    },
    "/report on @a.csv@gone",
  ],
  [{ requestedSkills, references }, "/report"],
  [{ data: { context: { files: [{ name: "a.pdf" }] } } }, "a.pdf"],
  [{}, "+"],
])("a message's own text is never empty: %#", (fields, text) => {
  expect(buildMessageDisplayText({ text: " ", data: {}, ...fields })).toBe(text);
});
