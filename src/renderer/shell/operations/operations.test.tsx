import { CheckError, z } from "@korvane/protocol";
import { MutationObserver } from "@tanstack/react-query";
import { expect, test, vi } from "vitest";
import { AuthRefreshError, CancelledError, HttpError, NetworkError } from "../http/apiErrors.ts";
import { getApiClient } from "../http/getApiClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../scriptedPage.fixture.tsx";
import { callAgentControl } from "./callAgentControl.ts";
import { classifyOperationError } from "./classifyOperationError.ts";
import { createObservedService, DEFERRED_OBSERVATION, observeOperation } from "./observeOperation.ts";
import { buildObservabilityMeta, queryClient } from "./queryClient.ts";

const countUnread = () =>
  callAgentControl({ resource: "inbox", action: "getUnreadCount", params: {} }, z.number(), "UnreadCount");
const service = createObservedService("inbox", { countUnread });
const ignore = () => {};

test.each([
  [new HttpError({ status: 401 }), true, "HTTP_401"],
  [new HttpError({ status: 500 }), false, "HTTP_500"],
  [new NetworkError("slow", { code: "TIMEOUT" }), false, "TIMEOUT"],
  [new Error("wrapped", { cause: new CancelledError() }), true, "OPERATION_FAILED"],
  [new AuthRefreshError(new Error("no route")), false, "AUTH_REFRESH_FAILED"],
  [new AuthRefreshError(new Error("SESSION_EXPIRED")), true, "NETWORK_FAILED"],
  [new CheckError([]), true, "SCHEMA_PARSE_FAILED"],
  ["a text", false, "OPERATION_FAILED"],
])("%s: expected %s, code %s", (error, expected, code) => {
  expect(classifyOperationError(error)).toMatchObject({ expected, code });
});

test("a query that fails at every try is reported once, as a broken contract of who started it", async () => {
  const page = scriptPage();
  beSignedIn(ACME);
  page.bridge("control").mockImplementation(async () => {
    beSignedIn(BETA);
    return { ok: true, data: "three" };
  });
  const { countUnread: queryFn } = service.withObservation(DEFERRED_OBSERVATION);
  const meta = buildObservabilityMeta("badge", "load", "query");
  await queryClient.fetchQuery({ queryKey: ["count"], queryFn, meta, retry: 2, retryDelay: 0 }).catch(ignore);

  expect(page.bridge("control")).toHaveBeenCalledTimes(3);
  expect(page.reports()).toMatchObject([
    {
      component: "badge",
      stage: "response_contract",
      code: "SCHEMA_PARSE_FAILED",
      kind: "contract_failure",
      context: { schema: "UnreadCount", issueCount: 1, sourceContext: ACME },
    },
  ]);
});

test.each([0, 3])("who asks a service that is silent after %i failures learns of it within 15 s", async (failures) => {
  const { fetch } = scriptPage();
  vi.useFakeTimers();
  const silence = async (_url: string, { signal }: RequestInit) => {
    if (fetch.mock.calls.length <= failures) return new Response("", { status: 503 });
    return new Promise<never>((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
  };
  fetch.mockImplementation(silence);
  const onFailure = vi.fn();
  void queryClient.fetchQuery({ queryKey: ["stalls"], queryFn: () => getApiClient().get("/stalls") }).catch(onFailure);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(onFailure.mock.calls).toMatchObject([[{ code: "TIMEOUT" }]]);
  expect(fetch).toHaveBeenCalledTimes(failures + 1);
});

test("a failure that passes two observers, a wrapper and the cache is reported by the first alone", async () => {
  const page = scriptPage();
  page.bridge("control").mockResolvedValue({ ok: false, error: { message: "Disk full" } });
  const wrapped = () => service.countUnread().catch((cause) => Promise.reject(new Error("Not saved", { cause })));
  const mutationFn = () => observeOperation("page", "save", wrapped);
  const meta = buildObservabilityMeta("page", "save", "mutation");
  const failure = await new MutationObserver(queryClient, { mutationFn, meta }).mutate().catch((error) => error);

  expect(failure.cause).toMatchObject({ code: "UNKNOWN", message: "Disk full" });
  expect(page.reports()).toMatchObject([{ operation: "countUnread", stage: "response", code: "CONTROL_FAILED" }]);
});

test("an error object that a later call throws again is a new failure; an expected one is none", async () => {
  const page = scriptPage();
  page.bridge("control").mockRejectedValue(new Error("Port lost"));
  await service.countUnread().catch(ignore);
  await service.countUnread().catch(ignore);
  page.bridge("control").mockResolvedValue({ ok: false, error: { code: "NOT_FOUND", message: "Gone" } });
  await service.countUnread().catch(ignore);
  expect(page.reports()).toHaveLength(2);
});
