/*
 * Times how long a click on a chat session takes until its last answer is laid out, and sets that
 * against drawing the same thread alone in a box. It starts local services and a built
 * application, signs in, fills the sessions turn by turn and reloads the page. Each session is
 * then timed both ways by a function that runs inside the page, and the lowest time of either way
 * goes into the single result.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { chatRequest } from "@korvane/agent-core/testing";
import { startLocalServices } from "@korvane/local-services";
import type { ChatSnapshotResult } from "@korvane/protocol";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { range } from "es-toolkit";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";
import { buildWithStandIns } from "./stand-ins/buildWithStandIns.ts";

/** With more, one title would be part of another. */
const SESSIONS = 10;
const TURNS = 20;
const SETTLE_MS = 700;
/** For how long people hold a button down, at the least. */
const PRESS_MS = 80;

/** Each session is opened for the first time, and counts as shown once its last answer is laid out. The best round counts. */
export default async function measure() {
  const [services, build] = await Promise.all([startLocalServices(), buildWithStandIns("besideTheChat.fixture.tsx")]);
  const app = await launchApp(build.mainScript, { env: { ...services.env, KORVANE_AGENT_SPEED: "0.001" } });
  try {
    const page = app.test.page();
    services.patchState({ visitor: { account: "a1", company: "c1" } });
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.waitFor("[aria-label=Assistant] [role=textbox][contenteditable=true]");
    await page.resize(1525, 900);
    const sessionIds = await Promise.all(range(SESSIONS).map((index) => fillSession(page, `Topic ${index}`)));
    // Clears what the page holds in memory from filling the sessions, which would otherwise
    // shorten the first opening.
    await page.reload();

    const clicked: number[] = [];
    const alone: number[] = [];
    for (const [index, sessionId] of sessionIds.entries()) {
      const row = `nav button[title="Topic ${index}"]`;
      // The curly quotes aren't in the text that fillSession sends, so the user's own message
      // doesn't match, only an answer that quotes it.
      const lastWords = `“Topic ${index} at last”`;
      // Fetched before the clock starts, so that the yardstick holds drawing alone and no request.
      const snapshot = await page.call("agentAPI.chat.getSnapshot", sessionId);
      await page.waitFor(row);
      // Session 0 is drawn alone first, session 1 is clicked first, and so on in turn: five of the
      // ten go either way.
      const ways = [
        async () => clicked.push(await page.evaluate(timeShowing, lastWords, row, null, PRESS_MS)),
        async () => alone.push(await page.evaluate(timeShowing, lastWords, row, snapshot, PRESS_MS)),
      ];
      // Whichever comes second finds its texts parsed before.
      for (const way of index % 2 ? ways : ways.toReversed()) await sleep(SETTLE_MS).then(way);
    }
    return [
      {
        what: `assistant: from a click on a session of ${TURNS} turns to its last answer`,
        value: Math.min(...clicked),
        unit: "ms",
        yardstick: { what: "drawing its thread alone", value: Math.min(...alone) },
        goal: 1.5,
      },
    ];
  } finally {
    await app.stop();
    await services.close();
    build.remove();
  }
}

async function fillSession(page: TestPage, title: string): Promise<string> {
  const find = async () => (await page.call("agentAPI.chat.getSessionList", { keyword: title })).items[0];
  let sessionId: string | undefined;
  // For "Topic 3" the texts are "Topic 3", then "Topic 3 step 2" to "Topic 3 step 19", then "Topic
  // 3 at last". The first request has no session id; the later ones carry the id that the list
  // gave.
  for (let turn = 1; turn <= TURNS; turn++) {
    const text = turn === 1 ? title : `${title} ${turn === TURNS ? "at last" : `step ${turn}`}`;
    await page.call("agentAPI.chat.request", chatRequest(text, { sessionId }));
    ({ sessionId } = await waitUntil("the answer", async () => {
      const session = await find();
      return session?.status === "completed" && session;
    }));
  }
  return `${sessionId}`;
}

/** Runs in the page. With a snapshot it draws that thread alone instead of clicking the row. */
async function timeShowing(
  lastWords: string,
  row: string,
  snapshot: ChatSnapshotResult | null,
  pressMs: number,
): Promise<number> {
  const box = document.body.appendChild(document.createElement("div"));
  box.style.cssText = "position: fixed; top: 0; width: 380px; height: 700px; overflow-y: auto";
  const watched = snapshot ? box : (document.querySelector('[aria-label="Assistant"]') as HTMLElement);
  const shown = Promise.withResolvers<void>();
  // Reads textContent, for innerText would force a layout at each change and add to the time.
  const observer = new MutationObserver(() => watched.textContent.includes(lastWords) && shown.resolve());
  // Once the promise is resolved a late reject does nothing, so the timer is left to run out.
  setTimeout(() => shown.reject(new Error(`${lastWords} never showed`)), 20_000);
  observer.observe(watched, { childList: true, subtree: true });

  // As the press before a click does.
  const button = document.querySelector<HTMLElement>(row);
  if (!snapshot) button?.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  button?.focus();
  await new Promise((resolve) => setTimeout(resolve, pressMs));
  await new Promise(requestAnimationFrame);
  const began = performance.now();
  const remove = snapshot && window.besideTheChat.drawThreadAlone(snapshot, box);
  if (!snapshot) button?.click();
  await shown.promise;
  // Asking for the box forces the pending layout, so that its cost falls within the measured time.
  watched.getBoundingClientRect();
  const ms = performance.now() - began;
  observer.disconnect();
  remove?.();
  box.remove();
  return ms;
}
