/*
 * Follows one browser through its life: the agent launches it on a chat request, it is killed and
 * launched again, and it ends with logout and with quitting. `run` sends a request and passes it
 * to `endOf`, which waits for the last word and sorts what was heard into tool outputs and an
 * answer. The single test is one sequence whose later steps build on the session, the browser and
 * the event list that earlier steps left.
 */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { answerIn, chatRequest, liveThread } from "@korvane/agent-core/testing";
import type { ChatRequestMessage } from "@korvane/protocol";
import { killAll, processFamily } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { connect, envelopes, lastWordOf } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

const browserProcesses = ({ paths }: Korvane) => processFamily(`${paths.userDataDir}/browser-mode/direct-profile`);

/** "/silent" never answers, and "/gone" isn't found. Any other page sends its text a while after its head. */
async function serveShop() {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    // Noted before the early return, so a test can see that "/silent" was requested although no
    // response ever comes.
    asked.push(url);
    if (url === "/silent") return;
    response
      .writeHead(url === "/gone" ? 404 : 200, { "content-type": "text/html" })
      .write(`<title>Tea shop</title>${" ".repeat(2000)}`);
    // The title is out 300 ms before this heading. A reader that stops at the title would miss the
    // text that the answers are checked for.
    setTimeout(() => response.end(`<h1>Green tea is back at ${url}</h1>`), 300);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Closing alone would wait for the open "/silent" request, so the connections are cut as well.
  onTestFinished(() => void server.close().closeAllConnections());
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

/**
 * Also serves requests that weren't sent by `run`, such as the cancelled one. The envelopes are
 * read only after the last word, so the outputs are complete. Events other than tool results
 * become an empty list and drop out.
 */
async function endOf(app: Korvane, { requestId }: ChatRequestMessage) {
  const last = await lastWordOf(app, requestId);
  const heard = (await envelopes(app)).filter((envelope) => envelope.requestId === requestId);
  const outputs = heard.flatMap(({ event }) => (event.type === "TOOL_CALL_RESULT" ? JSON.parse(event.content) : []));
  return { last, outputs, answer: answerIn(liveThread(heard), last.turnId) };
}

async function run(app: Korvane, input: string) {
  const request = chatRequest(input);
  await app.page.call("agentAPI.chat.request", request);
  return endOf(app, request);
}

test("the agent reads and pictures pages in a browser that it launches, and that goes with the session", async () => {
  const shop = await serveShop();
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } });
  const runtimeEvents = async () => (await app.page.heard("browserModeAPI.onEvent")).map(({ type }) => type);
  await runtimeEvents();
  await connect(app);

  const welcome = await run(app, "browse");
  expect(welcome.outputs.filter(({ ok }) => !ok)).toEqual([]);
  expect(welcome.answer).toContain("This browser belongs to no store");
  // A JPEG file starts with two bytes of start marker, two of segment marker and two of length, so
  // its "JFIF" label fills bytes 6 to 9.
  expect(readFileSync(welcome.outputs[2].data.screenshotPath).toString("latin1", 6, 10)).toBe("JFIF");
  expect(await runtimeEvents()).toEqual(
    expect.arrayContaining(["runtime:launching", "kernel:ready", "runtime:running"]),
  );

  const silent = chatRequest(`browse ${shop.host}/silent`, { sessionId: welcome.last.sessionId });
  await app.page.call("agentAPI.chat.request", silent);
  // The cancel must hit a page load under way, so it waits until the shop has seen the request.
  await expect.poll(() => shop.asked).toContain("/silent");
  await app.page.call("agentAPI.chat.cancel", {
    type: "chat-cancel",
    requestId: silent.requestId,
    sessionId: silent.sessionId,
  });
  expect((await endOf(app, silent)).last.sessionStatus).toBe("interrupted");
  // The three runs overlap, but `Promise.all` keeps the order of the names. The 404 page counts as
  // a successful tool call too: its status shows only in the answer.
  const atOnce = await Promise.all(["one", "two", "gone"].map((page) => run(app, `browse ${shop.host}/${page}`)));
  expect(atOnce.flatMap(({ outputs }) => outputs).filter(({ ok }) => !ok)).toEqual([]);
  expect(atOnce.map(({ answer }) => answer)).toEqual([
    expect.stringMatching(/opened “Tea shop.*back at \/one/s),
    expect.stringMatching(/opened “Tea shop.*back at \/two/s),
    expect.stringMatching(/error 404.*back at \/gone/s),
  ]);

  await killAll(() => browserProcesses(app));
  await expect.poll(runtimeEvents).toContain("runtime:closed");
  expect((await run(app, `browse ${shop.host}`)).answer).toContain("Green tea is back");
  // "runtime:launching" doesn't match the pattern. One "running" before the "closed" shows that
  // the welcome, silent and simultaneous requests all shared one browser, and that only the kill
  // led to a second.
  expect((await runtimeEvents()).filter((type) => /running|closed/.test(type)).join()).toBe(
    "runtime:running,runtime:closed,runtime:running",
  );
  await expect
    .poll(() => JSON.stringify(app.services.calls({ service: "analytics" })))
    .toMatch(/browser_normal_opened.*browser_ai_action_triggered/);

  await app.page.call("authAPI.logout");
  await expect.poll(() => browserProcesses(app)).toEqual([]);
  await app.signIn();
  await connect(app);
  expect((await run(app, "browse")).outputs.map(({ ok }) => ok)).toEqual([true, true, true]);
  expect(reportedCodes(app)).toEqual([]);
  await app.quit();
  await expect.poll(() => browserProcesses(app)).toEqual([]);
}, 240_000);
