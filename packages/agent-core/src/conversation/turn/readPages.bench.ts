import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GatewayLine } from "../../ground/model/gateway/GatewayLine.ts";
import { GatewayModel } from "../../ground/model/gateway/GatewayModel.ts";
import { createTestAgent } from "../../testing/index.ts";

const PAGE_COUNT = 100;
const PAGES_A_TURN = 10;
const LINKS_ON_PAGE = 200;
const LINKS_FOLLOWED = 12;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-pages-"));
  const site = createServer(({ url }, response) => {
    const lines = Array.from({ length: LINKS_ON_PAGE }, (_, item) => {
      return `<li><a href="${url}/${item}">Item ${item}</a>, in stock and sent within two days: 9 EUR`;
    });
    response.setHeader("content-type", "text/html").end(lines.join("\n"));
  });
  await once(site.listen(0, "127.0.0.1"), "listening");
  const { port } = site.address() as AddressInfo;
  const line = new PlayedLine();
  const model = new GatewayModel(line, { autoModel: undefined, life: AbortSignal.any([]), now: Date.now });
  const agent = createTestAgent({ home, model });
  try {
    const window = await agent.signIn();
    /** One that follows a link of the last page, in a session that has read so many. */
    const stepAfter = async (pageCount: number) => {
      const pages = Array.from({ length: pageCount }, (_, page) => `http://127.0.0.1:${port}/${page}`);
      let sessionId: string | undefined;
      for (let from = 0; from < pageCount; from += PAGES_A_TURN) {
        const some = pages.slice(from, from + PAGES_A_TURN);
        line.toOpen = [some];
        ({ sessionId } = await window.run(`Read ${some.join(" ")}`, { sessionId }));
      }
      line.toOpen = Array.from({ length: LINKS_FOLLOWED }, (_, item) => [`${pages.at(-1)}/${item}`]);
      line.steps = [];
      let end = await window.run("Compare the first items", { sessionId });
      // It asks before it follows many on one site.
      while (end.event.type === "WAITING_REQUESTED") end = await window.answer(end);
      if (line.steps.length !== LINKS_FOLLOWED) throw new Error("The agent has not followed the links");
      return Math.min(...line.steps);
    };
    const value = await stepAfter(PAGE_COUNT);
    const yardstick = { what: "after one page", value: await stepAfter(1) };
    return [{ what: `a step of the agent after ${PAGE_COUNT} web pages`, value, unit: "ms", yardstick, goal: 1.5 }];
  } finally {
    agent.kill();
    site.close();
    rmSync(home, { recursive: true });
  }
}

/** To a model that takes no time, and only opens web pages. */
class PlayedLine extends GatewayLine {
  /** In each answer. */
  toOpen: string[][] = [];
  /** Each from the end of an answer to the next question. */
  steps: number[] = [];
  #answeredAt: number | undefined;

  constructor() {
    super({}, { fetch: () => Promise.reject(new Error("Nothing is sent")) });
  }

  override async *read(path: string, body: object = {}): AsyncIterable<string> {
    if (path === "/models") return yield JSON.stringify({ data: [{ id: "small", context_length: 400_000 }] });
    const isAside = !("tools" in body);
    // As the real one does to send it.
    JSON.stringify(body);
    if (this.#answeredAt && !isAside) this.steps.push(performance.now() - this.#answeredAt);
    const urls = isAside ? [] : (this.toOpen.shift() ?? []);
    const calls = urls.map((url, index) => {
      const called = { name: "web_fetch", arguments: JSON.stringify({ url }) };
      return { index, id: `x${index}`, function: called };
    });
    const words = isAside ? JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt }))) : "Done";
    const delta = calls.length > 0 ? { tool_calls: calls } : { content: words };
    yield `data: ${JSON.stringify({ choices: [{ delta, finish_reason: "stop" }] })}\n\n`;
    if (!isAside) this.#answeredAt = calls.length > 0 ? performance.now() : undefined;
    yield "data: [DONE]\n\n";
  }
}
