/*
 * Plays the delivery of ports to windows, from the first allocation to an acknowledgement, a
 * repeat or a failure. `setUp` hosts an agent and listens in on one window; a test then starts the
 * agent, loses or forges messages and lets time pass. `heard` tells what that window was sent and
 * when, while `transport` asks a page what it believes. The expected times follow from the
 * tracker's check after 1.5 s.
 */
import type { AppWindow } from "@korvane/shell";
import { expect, test, vi } from "vitest";
import { ACME, type HostedAgentOptions, hostAgent } from "../hostedAgent.fixture.ts";

const allocation = (allocationId: string, contextLifecycleGeneration = 1) => ({
  allocationId,
  contextLifecycleGeneration,
  runtimeInstanceId: "runtime-acme",
});
const connected = (...held: Parameters<typeof allocation>) => ({ status: "connected", ...allocation(...held) });

/** Notes what a window is sent about ports, as "second what allocation". */
function overhear(window: AppWindow): string[] {
  const [heard, start] = [[] as string[], Date.now()];
  function note(channel: string, payload: unknown) {
    if (!channel.startsWith("agent:renderer-")) return;
    // The last part of the channel's name is the verb of the story: "agent:renderer-port-check"
    // becomes "check", "agent:renderer-port" becomes "port".
    const what = channel.split("-").at(-1);
    heard.push(`${(Date.now() - start) / 1000} ${what} ${Object(payload).allocationId}`);
  }
  // Bound before the methods are replaced; calling `window.send` from within its replacement would
  // never end.
  const [send, sendPort] = [window.send.bind(window), window.sendPort.bind(window)];
  window.send = (channel, payload) => {
    // Noted before it is sent, so a message that gets lost on its way is in the story too.
    note(channel, payload);
    send(channel, payload);
  };
  window.sendPort = (channel, payload, port) => {
    note(channel, payload);
    sendPort(channel, payload, port);
  };
  return heard;
}

async function setUp(options?: HostedAgentOptions) {
  const hosted = await hostAgent(options);
  const transport = (index = 0) => hosted.shell.test.page(index).call("agentAPI.getTransportState");
  return { ...hosted, heard: overhear(hosted.window), transport };
}

test("each application window gets a port of its own, and a new one after a reload or a crash of the agent", async () => {
  const { agent, page, heard, transport, openWindow, exit, pass, window } = await setUp();
  // The tray's page is no application page and takes no allocation, so the third window gets "2".
  await openWindow("deaf", "trayHover.html");
  await agent().start();
  await openWindow("real");
  expect([await transport(0), await transport(2)]).toEqual([connected("1"), connected("2")]);
  expect(agent().received.find(({ type }) => type === "renderer:port")).toEqual({
    type: "renderer:port",
    windowId: window.id,
    context: ACME,
    contextLifecycleGeneration: 1,
  });
  const onMessage = vi.fn();
  agent().ports[0]?.on("message", onMessage);
  await page.call("agentAPI.chat.unsubscribe", "session-1");
  expect(onMessage.mock.calls).toEqual([[{ type: "chat-unsubscribe", sessionId: "session-1" }]]);

  await page.reload();
  await exit(137);
  await pass(1000);
  await page.call("agentAPI.reconnectPort");
  // The crash took the context back, which made generation 2; a request is ignored until the agent
  // is ready again, and that is generation 3.
  expect(await transport()).toMatchObject({ status: "waiting", contextLifecycleGeneration: 2 });
  await agent().start();
  await pass(10_000);

  expect([await transport(0), await transport(2)]).toEqual([connected("4", 3), connected("5", 3)]);
  // The ids run on over windows and generations: "2" and "5" went to the other window, "3"
  // answered the reload, and "4" came after the restart's delay of one second.
  expect(heard).toEqual(["0 port 1", "0 port 3", "1 port 4"]);
});

// A check makes the page answer either way: it acknowledges a port it holds, or asks for the one
// it missed. In the third row the check itself is lost, so the next one at 3 s brings the new
// port.
test.each([
  { lost: ["port"], story: ["0 port 1", "1.5 check 1", "1.5 port 2"] },
  { lost: ["port-ack"], story: ["0 port 1", "1.5 check 1"] },
  { lost: ["port", "port-check"], story: ["0 port 1", "1.5 check 1", "3 check 1", "3 port 2"] },
  { lost: ["port", "port"], story: ["0 port 1", "1.5 check 1", "1.5 port 2", "3 check 2", "3 port 3"] },
])("a window ends up connected although $lost got lost", async ({ lost, story }) => {
  const { shell, agent, heard, transport, pass } = await setUp();
  for (const what of lost) await shell.test.loseNext(`agent:renderer-${what}`);
  await agent().start();
  await pass(20_000);
  expect(heard).toEqual(story);
  expect(await transport()).toMatchObject({ status: "connected" });
});

test("after three allocations and three probes the window is told, and may start afresh", async () => {
  const { shell, agent, page, heard, transport, pass, reporter } = await setUp();
  for (let count = 0; count < 3; count++) await shell.test.loseNext("agent:renderer-port");
  await agent().start();
  await pass(20_000);
  // The first four entries are ports 1 and 2 with their checks. At 4.5 s the page asks again, but
  // three allocations are spent; at 6 s three probes are spent too.
  expect(heard.slice(4)).toEqual(["3 port 3", "4.5 check 3", "6 failed 3"]);
  expect(await transport()).toMatchObject({ status: "failed" });
  expect(reporter.captureError.mock.calls).toMatchObject([
    [{}, { error_code: "RENDERER_PORT_DELIVERY_EXHAUSTED" }, { renderer_port: allocation("3") }],
  ]);

  await page.call("agentAPI.reconnectPort");
  expect(await transport()).toEqual(connected("4"));
});

test("only the main frame's word on the current allocation counts, and that even late", async () => {
  const { agent, page, heard, pass } = await setUp({ bridge: "deaf" });
  await agent().start();
  // In turn: a subframe, another generation, an allocation not yet made, another runtime, and a
  // payload of the wrong shape. Had one counted, the checks below would have stopped or a second
  // port been sent.
  for (const channel of ["agent:renderer-port-ack", "agent:renderer-port-request"]) {
    await page.raw(channel, [allocation("1")], { isMainFrame: false });
    await page.raw(channel, [allocation("1", 0)]);
    await page.raw(channel, [allocation("2")]);
    await page.raw(channel, [{ ...allocation("1"), runtimeInstanceId: "other" }]);
    await page.raw(channel, ["1"]);
  }
  await pass(10_000);
  await page.raw("agent:renderer-port-ack", [allocation("1")]);
  // An empty request restarts only a delivery that was given up. The late acknowledgement has just
  // changed that, so no port 2 follows.
  await page.raw("agent:renderer-port-request", []);
  await pass(10_000);
  expect(heard).toEqual(["0 port 1", "1.5 check 1", "3 check 1", "4.5 check 1", "6 failed 1"]);
});

test("a port that can't be sent is tried three times, and the agent's ends are closed", async () => {
  const { agent, window, heard, pass, reportedCodes } = await setUp();
  // Replaces the listening `sendPort` as well, which is why the story has no "port" in it.
  window.sendPort = () => {
    throw new Error("The page is gone");
  };
  await agent().start();
  await pass(10_000);
  const onClose = vi.fn();
  for (const port of agent().ports) port.on("close", onClose);
  await pass(0);

  // Tries at 0, 1.5 and 3 s fail; the check at 4.5 s finds none left. No probe is sent for a port
  // that never went out.
  expect(heard).toEqual(["4.5 failed 3"]);
  expect(reportedCodes()).toEqual(Array(3).fill("RENDERER_PORT_ALLOCATION_FAILED"));
  expect(onClose).toHaveBeenCalledTimes(3);
});

test.each(["window", "agent"])("a delivery ends quietly with its %s", async (what) => {
  // A deaf page never acknowledges, so a check is still pending when the window or the agent goes.
  const { agent, page, exit, heard, pass, reporter } = await setUp({ bridge: "deaf" });
  await agent().start();
  await (what === "window" ? page.close() : exit(0));
  await pass(10_000);
  expect([heard, reporter.captureError.mock.calls]).toEqual([["0 port 1"], []]);
});

test("a window that is older than the host still gets a port after its reload", async () => {
  const { agent, agentRef, page, transport, pass } = await setUp();
  await agent().start();
  await agentRef.restart();
  await pass(0);
  await agent().start();
  // The new host counts its allocations from "1" again, while the generation goes on.
  expect(await transport()).toEqual(connected("1", 3));
  await page.reload();
  expect(await transport()).toEqual(connected("2", 3));
});
