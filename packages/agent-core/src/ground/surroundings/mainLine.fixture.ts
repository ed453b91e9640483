/*
 * Builds a MainLine on a played parent that records what is posted. A session question among the
 * posts also becomes an entry in questions, whose answer and refuse send a reply through
 * main.receive with the same request id. Reported defects are collected instead of thrown.
 */
import { randomUUID } from "node:crypto";
import { check, type EnsureFreshSessionInput, SupervisorRequestMessage } from "@korvane/protocol";
import { onTestFinished } from "vitest";
import { MainLine } from "./MainLine.ts";

export interface SessionQuestion {
  params: EnsureFreshSessionInput | undefined;
  answer(accessToken: string | null): void;
  refuse(): void;
}

/** A line whose other end is the test: it sees what is posted, and answers the questions when it likes. */
export function lineToTest() {
  const posted: unknown[] = [];
  const defects: unknown[] = [];
  const questions: SessionQuestion[] = [];
  const post = (message: unknown) => {
    posted.push(message);
    const request = check(SupervisorRequestMessage, message);
    if (!request.ok || request.value.payload.action !== "ensureFreshSession") return;
    const { requestId, params } = request.value.payload;
    // Uses main before its declaration below, which works because a reply is sent only once the
    // line exists.
    const reply = (fields: object) =>
      main.receive({ data: { event: "supervisor.result", payload: { requestId, ...fields } } });
    questions.push({
      params,
      // A null token is sent with the status "expired", and the asker gets null.
      answer: (accessToken) =>
        reply({ ok: true, result: { status: accessToken ? "authenticated" : "expired", accessToken } }),
      refuse: () =>
        reply({ ok: false, error: { code: "UNSUPPORTED_OPERATION_IN_STATE", stage: "ipc", message: "No" } }),
    });
  };
  const main = new MainLine({ post, listen() {} }, { newId: randomUUID, reportDefect: (error) => defects.push(error) });
  // Questions that a test leaves open are rejected when it ends.
  onTestFinished(() => main.close());
  return { main, posted, defects, questions };
}
