import { once } from "node:events";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { openDevToolsPort } from "./testing/devToolsPort.fixture.ts";
import { launchHeadlessBrowser } from "./testing/headlessBrowser.fixture.ts";
import { connectToScriptedBrowser } from "./testing/scriptedBrowser.fixture.ts";

const COMMANDS = 1000;
const METHOD = "Browser.getVersion";

export default async function measure() {
  return [await measureOpenCommands(), ...(await measureRealBrowser())];
}

async function measureRealBrowser() {
  const { browser, profileDir, stop } = await launchHeadlessBrowser(["--remote-debugging-port=0"]);
  try {
    const bare = await openDevToolsPort(profileDir);
    const sendBare = (id: number) => {
      bare.send(JSON.stringify({ id, method: METHOD }));
      return once(bare, "message");
    };
    const send = () => browser.connection.send(METHOD);
    // In alternation, so that the browser's own start-up work slows both alike.
    let inTurn = Number.POSITIVE_INFINITY;
    const yardstick = { what: "a bare socket to the same browser", value: inTurn };
    for (let round = 0; round < 10; round++) {
      inTurn = Math.min(inTurn, await fastestMs(() => repeat(COMMANDS, send), 1));
      yardstick.value = Math.min(yardstick.value, await fastestMs(() => repeat(COMMANDS, sendBare), 1));
    }
    const atOnce = await fastestMs(() => Promise.all(Array.from({ length: COMMANDS }, send)));
    const pageId = await browser.createPage(`data:text/html,${"<button>.</button>".repeat(400)}`);
    const snapshots = await fastestMs(() => repeat(20, () => browser.snapshot(pageId)));
    return [
      { what: "1,000 DevTools commands, one after the other", value: inTurn, unit: "ms", goal: 1000 },
      { what: "the same, against their yardstick", value: inTurn, unit: "ms", yardstick, goal: 1.5 },
      { what: "1,000 DevTools commands at once", value: atOnce, unit: "ms", goal: 1000 },
      { what: "snapshot of 300 controls, with its session", value: snapshots / 20, unit: "ms" },
    ];
  } finally {
    await stop();
  }
}

/** Without a browser, whose own time would hide a search through the open commands. */
async function measureOpenCommands() {
  const { connection, socket } = connectToScriptedBrowser({ [METHOD]: () => ({}) });
  async function microsecondsPerCommand() {
    const count = 10_000;
    const ms = await fastestMs(() => repeat(count, () => connection.send(METHOD, {}, "page")));
    socket.sent.length = 0;
    return (ms * 1000) / count;
  }
  const yardstick = { what: "with none open", value: await microsecondsPerCommand() };
  const open = Array.from({ length: COMMANDS }, () =>
    connection.send("Unanswered", {}, "page", { timeoutMs: 600_000 }),
  );
  const value = await microsecondsPerCommand();
  connection.close();
  await Promise.allSettled(open);
  return { what: "a DevTools command while 1,000 are open", value, unit: "µs", yardstick, goal: 1.5 };
}

async function repeat(times: number, work: (index: number) => Promise<unknown>): Promise<void> {
  for (let index = 0; index < times; index++) await work(index);
}
