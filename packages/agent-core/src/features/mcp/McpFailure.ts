import type { McpErrorCode } from "@korvane/protocol";
import type { TextsOf, Wording } from "../../ground/model/wording.ts";

export type McpFailureCode = Extract<McpErrorCode, TextsOf<"mcpFailures">>;

export interface McpProblem {
  code: McpFailureCode;
  /** What exactly went wrong, for the model. It holds no secret, but may quote a server: it is never logged. */
  detail?: string;
}

export class McpFailure extends Error implements McpProblem {
  constructor(
    readonly code: McpFailureCode,
    readonly detail?: string,
  ) {
    super(code);
  }
}

/** The call has gone out, and what came back doesn't say what became of it. */
export class UnansweredCall extends Error {
  constructor(readonly problem: McpProblem) {
    super(problem.code);
  }
}

/** The same request may work later, with nothing changed. */
export const isPassing = (code: McpErrorCode) =>
  code === "MCP_CONNECTION_UNAVAILABLE" || code === "MCP_CATALOG_UNAVAILABLE";

export function explain({ code, detail }: McpProblem, say: Wording): string {
  return `${code}: ${say(`mcpFailures.${code}`)}${detail ? ` (${detail})` : ""}`;
}

/** For a tool, whose error's message is all that the model and the user get. */
export const explained = (error: unknown, say: Wording) =>
  error instanceof McpFailure ? new Error(explain(error, say)) : error;
