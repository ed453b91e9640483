/*
 * Tests the two halves of the OAuth redirect apart from each other. The broker gets mocked options
 * and a played agent that can be switched off. The listener runs as a real server and is called
 * over HTTP, so its closing and the release of its port are real as well.
 */
import { once } from "node:events";
import { connect } from "node:net";
import type { McpOAuthCallbackMessage } from "@korvane/protocol";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { McpOAuthLoopbackListener } from "./McpOAuthLoopbackListener.ts";
import { McpOAuthRedirectBroker } from "./McpOAuthRedirectBroker.ts";

describe("the broker", () => {
  function createBroker() {
    const agent = { running: true, received: [] as string[] };
    const options = {
      openAuthorizationUrl: vi.fn(async (_url: string) => {}),
      ensureCallbackListener: vi.fn(async () => {}),
      bringToFront: vi.fn(),
      // The length after a push is above zero, so this is true exactly while the agent runs;
      // otherwise nothing is pushed.
      sendToAgent: ({ payload }: McpOAuthCallbackMessage) => agent.running && agent.received.push(payload.url) > 0,
    };
    return { broker: new McpOAuthRedirectBroker(options), agent, ...options };
  }

  test("opens only https, and only once somebody listens for the answer", async () => {
    const { broker, openAuthorizationUrl, ensureCallbackListener } = createBroker();
    const open = (url: unknown) => broker.handleAgentMessage({ event: "mcp.oauth.open", payload: { url } });
    // Just the last address is opened. The others are dropped without an error, since a rejection
    // would end the test here.
    for (const url of ["http://127.0.0.1/a", "file:///a", " ", 7, "https://auth.example/a"]) await open(url);
    // Without a listener the page must stay closed, and the caller has to hear of the failure.
    ensureCallbackListener.mockRejectedValueOnce(new Error("port taken"));
    await expect(open("https://auth.example/b")).rejects.toThrow("port taken");
    expect(openAuthorizationUrl.mock.calls).toEqual([["https://auth.example/a"]]);
  });

  test.each([
    ["korvane://mcp/oauth/callback?code=c&state=s&iss=i", "forwarded"],
    ["korvane://mcp/oauth/return", "in front"],
    ["korvane://mcp/oauth/return?a", "dropped"],
    ["korvane://mcp/oauth/callback?code=c&code=d&state=s", "dropped"],
    ["korvane://mcp/oauth/callback?code=c&state=%20", "dropped"],
    ["korvane://inbox?code=c&state=s", "passed on"],
    ["no link", "passed on"],
  ])("%s is %s", (url, fate) => {
    const { broker, agent, bringToFront } = createBroker();
    // "dropped" links return true as well: they end here although nothing is done with them.
    expect(broker.handleDeepLink(url)).toBe(fate !== "passed on");
    expect(agent.received).toEqual(fate === "forwarded" ? [url] : []);
    expect(bringToFront).toHaveBeenCalledTimes(fate === "in front" ? 1 : 0);
  });

  test("keeps callbacks, each once and in order, through every absence of the agent", () => {
    const { broker, agent } = createBroker();
    // In the first round "a" and "b" wait, the second "a" adds nothing, and the flush without an
    // agent stops at "a" and keeps both. The second round delivers just "c", which shows that
    // delivered ones were removed.
    for (const urls of [["a", "b", "a"], ["c"]]) {
      agent.running = false;
      for (const url of urls) broker.handleLoopbackCallback(url);
      broker.flushPendingCallbacks();
      agent.running = true;
      broker.flushPendingCallbacks();
    }
    expect(agent.received).toEqual(["a", "b", "c"]);
  });
});

describe("the listener", () => {
  async function startListener() {
    const onCallback = vi.fn<(url: string) => void>();
    // With port 0 the system picks a free one, so tests don't get in each other's way.
    const listener = new McpOAuthLoopbackListener({ onCallback, port: 0 });
    onTestFinished(() => listener.close());
    await Promise.all([listener.ensureListening(), listener.ensureListening()]);
    return { listener, onCallback, url: listener.callbackUrl };
  }

  test.each([
    ["code=c", "已连接至 Korvane"],
    ["error=access_denied", "你拒绝了授权"],
    ["error=server_error", "授权服务暂时不可用"],
  ])("passes over what is no callback, takes one with %s, and is gone", async (result, text) => {
    const { listener, onCallback, url } = await startListener();
    // In turn: a wrong path, no state, code and error together, an empty code. None of them may
    // use up the listener.
    for (const rest of ["/icon?code=c&state=s", "?code=c", "?code=c&error=e&state=s", "?code=&state=s"]) {
      expect((await fetch(url + rest)).status).toBe(400);
    }
    expect((await fetch(`${url}?code=c&state=s`, { method: "POST" })).status).toBe(400);

    expect(await (await fetch(`${url}?${result}&state=s`)).text()).toContain(text);
    await expect(fetch(`${url}?code=again&state=s`)).rejects.toThrow();
    expect(onCallback.mock.calls).toEqual([[`${url}?${result}&state=s`]]);

    // The new server may get another port, so the address is read again below.
    await listener.ensureListening();
    // `unreachable` throws, which the listener answers with its 500 page. It has let go of the
    // server before the call, so it is closed all the same.
    onCallback.mockImplementationOnce(() => expect.unreachable());
    expect((await fetch(`${listener.callbackUrl}?code=next&state=s`)).status).toBe(500);
    expect(listener.isListening).toBe(false);
  });

  test("can't start on a taken port, but can once it is free, whoever was still connected", async () => {
    const first = await startListener();
    const port = Number(new URL(first.url).port);
    const second = new McpOAuthLoopbackListener({ onCallback: () => {}, port });
    await expect(second.ensureListening()).rejects.toMatchObject({ code: "EADDRINUSE" });

    // A connection that sends nothing, like a browser's spare one. `close` would wait for it if it
    // didn't end all connections. The error handler keeps a reset from failing the test.
    const idle = connect(port, "127.0.0.1").on("error", () => {});
    await once(idle, "connect");
    await first.listener.close();
    // The same instance that failed above: a failed start leaves no server behind, so it can try
    // again.
    await second.ensureListening();
    await second.close();
  });
});
