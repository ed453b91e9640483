/*
 * Tests the identity client mostly against canned responses, and against a local service for the
 * timeout. Covered are how a refusal gets its code, message and terminal reason, which keys a
 * token answer may have, and which base URLs are refused.
 */
import { expect, test } from "vitest";
import { startServices } from "../telemetry/diagnostics.fixture.ts";
import { createIdentityClient, terminalReasonOf } from "./identityClient.ts";

const TOKENS = { accessToken: "at", refreshToken: "rt", expiresInSeconds: 60 };
/**
 * Builds a new Response for each request, since a body can be read only once.
 */
const answering = (body: unknown, init?: ResponseInit) =>
  createIdentityClient("https://id.example", async () => new Response(JSON.stringify(body), init));

// In the last row JSON.stringify(undefined) gives no body at all, so the code is made from the
// status and the message from the status text.
test.each([
  [{ error: "SESSION_EXPIRED", code: "X", message: "Too late" }, "SESSION_EXPIRED", "Too late", "invalid-grant"],
  [{ error: "", code: "MEMBER_NOT_FOUND" }, "MEMBER_NOT_FOUND", "Nope", "revoked"],
  [undefined, "HTTP_403", "Nope", undefined],
])("the refusal %j has the code %s", async (body, code, message, reason) => {
  const client = answering(body, { status: 403, statusText: "Nope" });
  const error = await client.refreshSession("rt", null).catch((refusal) => refusal);
  expect(error).toMatchObject({ name: "AuthApiError", status: 403, code, message });
  expect(terminalReasonOf(error)).toBe(reason);
});

test("the company of an exchange may be called a workspace, but a refresh takes no further key", async () => {
  const client = answering({ ...TOKENS, workspaceId: "c9" });
  expect(await client.exchangeSession("s")).toEqual({ ...TOKENS, companyId: "c9" });
  await expect(client.refreshSession("rt", null)).rejects.toMatchObject({ code: "SCHEMA_PARSE_FAILED" });
});

test("a request that hangs comes to an end", async () => {
  const { services } = await startServices();
  services.addFault({ path: "*", hang: true });
  // The spaces and the final slash must be trimmed for the request to reach the service; 50 is the
  // time limit in milliseconds.
  const client = createIdentityClient(` ${services.url}/ `, fetch, 50);
  await expect(client.refreshSession("rt", "c1")).rejects.toMatchObject({ name: "TimeoutError" });
});

test("a base that is no web address is refused", () => {
  expect(() => createIdentityClient("ftp://id", fetch)).toThrow("Unsupported identity base URL: ftp://id");
});
