/*
 * Tests the console handoff on a scripted page whose fetch and bridge calls are mocks: which
 * tokens and path the session request carries, where a developer's tag is added, and how the frame
 * hook treats late and refused answers. The handoff tests start from signIn, which signs in to
 * ACME with refresh-1 as the refresh token, and queue their answers before they act.
 */
import { inspect } from "node:util";
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { getApiClient } from "../http/getApiClient.ts";
import { pageSettings } from "../pageSettings.ts";
import { ACME, BETA, beSignedIn, CONSOLE, scriptPage } from "../scriptedPage.fixture.tsx";
import { useWebAdminHandoffFrame } from "./useWebAdminHandoffFrame.ts";
import { buildWebAdminPath, openWebAdminHandoff } from "./webAdminHandoff.ts";

function signIn() {
  const page = scriptPage();
  beSignedIn(ACME);
  page.bridge("getRefreshToken").mockResolvedValue("refresh-1");
  return page;
}

test("after a refresh the console is handed the new tokens, and a failure holds none of them", async () => {
  const page = signIn();
  page.fetch
    .mockResolvedValueOnce(new Response("", { status: 401 }))
    .mockResolvedValueOnce(Response.json({ sessionId: "h 1" }));
  // The refresh replaces the refresh token too, so the second request carries refresh-2 only if it
  // asks the bridge again instead of reusing its first body.
  page.bridge("ensureFreshSession").mockImplementation(async () => {
    page.bridge("getRefreshToken").mockResolvedValue("refresh-2");
    return { accessToken: "token-2" };
  });
  page.bridge("openExternal").mockResolvedValue(undefined);
  // Resolving drops the host and leaves the pathname //evil.example/a. Its slashes must shrink to
  // one, since a leading double slash would be read as the start of another host.
  await openWebAdminHandoff("https://evil.example//evil.example/a?b#c");

  expect(JSON.parse(String(page.fetch.mock.lastCall?.[1].body))).toEqual({
    accessToken: "token-2",
    refreshToken: "refresh-2",
    workspaceId: "c1",
    purpose: "desktop-open-web",
    targetPath: "/evil.example/a?b#c",
  });
  expect(page.bridge("openExternal").mock.calls).toEqual([[`${CONSOLE}/desktop/handoff?sessionId=h+1`]]);

  // Depth 9 makes inspect print deeply nested properties, so a token kept in a request body inside
  // the error would show up.
  page.fetch.mockResolvedValue(new Response("", { status: 500 }));
  expect(inspect(await openWebAdminHandoff("/a").catch((error) => error), { depth: 9 })).not.toMatch(/token-|refresh-/);
});

test("a developer's tag goes along with each request, and with the address of an ERP page", async () => {
  const { fetch } = signIn();
  const tagged = { ...pageSettings(), testTag: "blue" };
  for (const block of document.querySelectorAll("#settings")) block.textContent = JSON.stringify(tagged);
  await getApiClient(`${tagged.business.url}/tagged`).get("a");
  expect(new Headers(fetch.mock.lastCall?.[1].headers).get("x-tag-header")).toBe("blue");
  expect(["/erp/a/b", "/app"].map(buildWebAdminPath)).toEqual(["/erp/a/b?__kv_header_tag=blue", "/app"]);
});

test("a frame drops the last company's late address, and knows a refusal from a failure", async () => {
  const page = signIn();
  const late = Promise.withResolvers<Response>();
  // The first request, made for ACME, stays pending, while the one for BETA is refused with 403.
  page.fetch.mockReturnValueOnce(late.promise).mockResolvedValue(new Response("", { status: 403 }));
  const { result } = renderHook(() => useWebAdminHandoffFrame("t", "/erp/a/b"));
  act(() => beSignedIn(BETA));
  await waitFor(() => expect(result.current.forbidden).toBe(true));
  await act(async () => {
    late.resolve(Response.json({ sessionId: "h1" }));
    // Gives the late answer time to pass through the promise chain, so that an address wrongly
    // accepted would show in the check below.
    await new Promise((resolve) => setTimeout(resolve, 20));
  });
  expect(result.current).toMatchObject({ loading: false, forbidden: true, iframeUrl: null });
});
