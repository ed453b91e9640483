/*
 * Runs the whole page against a scripted bridge, scripted fetch answers and a fake clock, and
 * checks mostly what a person would see. `start` sets the defaults, lets a test change them,
 * renders the page and returns helpers that send the agent's context and port events. The groups
 * cover the agent's context, access to the company, company switches and signing in, and the last
 * test covers restored preferences. Time moves only as the tests pass it on, so delays and retries
 * can be measured exactly.
 */
import type { AppContext } from "@korvane/protocol";
import { useQuery } from "@tanstack/react-query";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { beforeAll, describe, expect, test, vi } from "vitest";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { AppRoot } from "../AppRoot.tsx";
import { requestCompanySwitch } from "../companies/companySwitch.ts";
import { getApiClient } from "../http/getApiClient.ts";
import { acquireContextLease } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { ACME, accessAnswer, BETA, pass, scriptPage } from "../scriptedPage.fixture.tsx";
import { useShellSlots } from "../slots/shellSlots.ts";
import { getAppState, useAppState } from "../state/useAppStateStore.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";

const SESSION = { status: "authenticated", accessToken: "token-1" };

// Loads this module ahead of the tests, so that its first import doesn't fall into the steps of a
// single test.
beforeAll(() => import("./BackgroundServices.tsx"));

/**
 * Each load gets a new number, so a query that ran again is visible in the page's text.
 */
let loadCount = 0;

function Workbench() {
  const { data } = useQuery({ queryKey: ["probe"], queryFn: async () => `data ${++loadCount}` });
  return <p>Workbench with {data}</p>;
}

const asked: string[] = [];

function CompanyPage() {
  const companyId = useAppState(({ session }) => session.companyId ?? "");
  // The key makes React build a new `Asking` for each company, as a page that closes with its
  // company would do.
  return <Asking key={companyId} companyId={companyId} />;
}

function Asking({ companyId }: { companyId: string }) {
  // `push` returns the new length, which also gives the query a defined value; React Query takes
  // undefined for a failure.
  useQuery({ queryKey: [companyId], queryFn: () => asked.push(companyId) });
  return companyId;
}

/** The whole page, on a scripted bridge and a clock that stands still. */
async function start(prepare?: (page: ReturnType<typeof scriptPage>) => unknown) {
  const page = scriptPage();
  vi.useFakeTimers();
  useShellSlots.setState({ Workbench });
  // `authAPI` and `browserModeAPI` both have a function of this name.
  page.bridge("getSnapshot").mockResolvedValue(SESSION);
  page.bridge("getAppContext").mockResolvedValue(ACME);
  // This runs after the defaults and before the first render, so a test can replace any answer
  // that the page reads at its start.
  prepare?.(page);
  render(<AppRoot />);
  await act(() => vi.dynamicImportSettled());
  await pass(1);
  await pass(1);

  // A null context stands for one that was unloaded, so `ready` follows from it.
  const context = (contextLifecycleGeneration: number, agentContext: AppContext | null) =>
    page.emit("onContextReady", { ready: agentContext !== null, agentContext, contextLifecycleGeneration });
  const port = (contextLifecycleGeneration: number, status = "connected") =>
    page.emit("onTransportStateChanged", { status, contextLifecycleGeneration });
  // Context and port carry the same generation, which is what readiness needs besides a session of
  // the same scope.
  async function agentServes(generation: number, scope: AppContext) {
    await context(generation, scope);
    await port(generation);
    await pass(1);
  }
  return { ...page, context, port, agentServes };
}

const shown = () => document.body.textContent;
const isReady = () => getAppState().contextReady;
const isMasked = () => document.querySelector("[data-slot=cold-start-mask]") !== null;
/**
 * The blocker can be in the document while hidden, so its presence alone proves nothing.
 */
const isBlocking = () => document.querySelector("[data-slot=company-switch-blocker][aria-hidden=false]") !== null;

describe("the agent's context", () => {
  test("is ready only while session, context and port agree, and never goes back a generation", async () => {
    const page = await start();
    await page.context(2, ACME);
    // The port of generation 1 doesn't belong to the context of generation 2; only the port of
    // generation 2 completes it.
    await page.port(1);
    expect(isReady()).toBe(false);
    await page.port(2);
    const lease = acquireContextLease();
    expect([isReady(), lease?.isCurrent()]).toEqual([true, true]);

    // Both events are of generation 1 and come after 2, so neither the lost context nor the
    // waiting port counts.
    await page.context(1, null);
    await page.port(1, "waiting");
    expect(isReady()).toBe(true);

    // The agent is newer but serves another company than the session's, so there is neither
    // readiness nor a lease.
    await page.agentServes(3, BETA);
    expect([isReady(), acquireContextLease()]).toEqual([false, null]);
    await page.agentServes(4, ACME);
    // The page is ready again, yet the first lease was for generation 2 and doesn't come back to
    // life in generation 4.
    expect([isReady(), lease?.isCurrent()]).toEqual([true, false]);
  });

  test("late first reads undo nothing that events have told", async () => {
    // Both reads are held open, so that the test can let the events overtake them.
    const [agentRead, contextRead] = [Promise.withResolvers(), Promise.withResolvers()];
    const page = await start(({ bridge }) => {
      bridge("getContextState").mockReturnValue(agentRead.promise);
      bridge("getAppContext").mockReturnValue(contextRead.promise);
    });
    await page.emit("onAppContext", BETA);
    await page.agentServes(1, BETA);
    // The answer has the same generation as the events, so the generation check alone would let it
    // through.
    agentRead.resolve({ state: "stopped", contextReady: false, agentContext: null, contextLifecycleGeneration: 1 });
    contextRead.resolve(ACME);
    await pass(1);
    expect(getAppState()).toMatchObject({ session: BETA, agentReady: true, contextReady: true });
  });

  test("an agent that comes loads mounted queries again, also a running one; one that goes takes nothing off the screen", async () => {
    // The first request never settles. The page can only appear if the agent's arrival starts that
    // request again.
    const page = await start(({ fetch }) => fetch.mockReturnValueOnce(new Promise(() => {})));
    // No mounted component uses this entry, so it must be gone after the reset and not be loaded
    // again.
    queryClient.setQueryData(["left behind"], "old");
    await page.agentServes(1, ACME);
    await pass(1);
    const before = shown();
    expect(before).toMatch(/Workbench with data/);
    expect(queryClient.getQueryData(["left behind"])).toBeUndefined();

    await page.emit("onGatewayEvent", { type: "crashed" });
    await pass(1);
    // The number in the text would have grown if the crash had made the mounted query load again.
    expect(shown()).toBe(before);
    expect(page.toasts).toEqual(["Agent disconnected. Attempting to reconnect..."]);
    await page.agentServes(2, ACME);
    await pass(1);
    expect(shown()).toMatch(/Workbench with data/);
    // The text has the same form but a higher number, which proves a new load under the second
    // agent.
    expect(shown()).not.toBe(before);
  });

  test("has proved itself when it has answered a page that could be drawn", async () => {
    const told = (page: ReturnType<typeof scriptPage>) => page.bridge("tellStartState").mock.calls.flat();
    const answering = ({ bridge }: ReturnType<typeof scriptPage>) => {
      // The agent's answers fail for the first 64 s, so the 66 s passed below reach just beyond
      // the first good one.
      const readyAt = Date.now() + 64_000;
      bridge("isOnTrial").mockResolvedValue(true);
      bridge("control").mockImplementation(async () => {
        if (Date.now() < readyAt) throw new Error("Not yet");
        return { ok: true };
      });
    };
    const page = await start(answering);
    await page.agentServes(1, ACME);
    expect(told(page)).not.toContain("served");
    await pass(66_000);
    expect(told(page).at(-1)).toBe("served");
    // Proof holds only for a page in use; after the logout the last word is `waiting` again.
    await page.emit("onLogoutComplete");
    expect(told(page).at(-1)).toBe("waiting");
    // One test starts several pages, so each is unmounted before the next is rendered.
    cleanup();

    // React logs the error of a component that throws, which is expected here.
    vi.spyOn(console, "error").mockImplementation(() => {});
    const failing = await start((page) => {
      answering(page);
      useShellSlots.setState({
        Workbench() {
          throw new Error("Broken page");
        },
      });
    });
    await failing.agentServes(1, ACME);
    await pass(66_000);
    // The agent answers as before, so only the broken page can be the reason that `served` is
    // never told.
    expect(told(failing)).not.toContain("served");
    cleanup();

    // An answer in an unknown form is told apart from an outage: this one doesn't lead to
    // `waiting`, while the 503 below does.
    const unreadable = await start(({ fetch }) => fetch.mockResolvedValue(Response.json({ another: "form" })));
    expect(shown()).toContain("access-invalid-response");
    expect(told(unreadable)).not.toContain("waiting");
    cleanup();

    const outage = await start(({ fetch }) => fetch.mockImplementation(async () => new Response("", { status: 503 })));
    await pass(10_000);
    expect(shown()).toContain("access-unavailable");
    expect(told(outage).at(-1)).toBe("waiting");
  });

  test("a page that closes with its company asks nothing more", async () => {
    const page = await start(() => useShellSlots.setState({ Workbench: CompanyPage }));
    await page.agentServes(1, ACME);
    // The switch is under way before the agent moves, as it would be after a person's pick.
    act(() => useCompanySwitchStore.getState().beginSwitch("c2"));
    await page.agentServes(2, BETA);
    // What was asked up to here is forgotten, so the list shows only what the change of session
    // brings about.
    asked.length = 0;
    await page.emit("onAppContext", BETA);
    await pass(1);
    // A request for `c1` here would mean that the closing page had loaded once more for a company
    // already left.
    expect(asked).toEqual(["c2"]);
  });

  test("a failed port is told once for its generation, and again after Reconnect", async () => {
    const page = await start();
    await page.context(2, ACME);
    // The first failure is of generation 1 while the context has 2, so it is passed over. The
    // second is told, and the third repeats it.
    for (const generation of [1, 2, 2]) await page.port(generation, "failed");
    expect(page.toasts).toEqual(["Agent connection failed"]);

    // The toast is scripted and draws nothing, so its description is rendered here to get at the
    // button.
    render(Object(vi.mocked(toast.error).mock.lastCall?.[0]).description);
    fireEvent.click(screen.getByText("Reconnect Agent"));
    // The click has cleared the remembered generation, so the same failure counts as new.
    await page.port(2, "failed");
    expect(page.bridge("reconnectPort")).toHaveBeenCalledOnce();
    expect(page.toasts).toHaveLength(2);
  });

  test("the cold-start mask gives up after 15 s and never returns", async () => {
    const page = await start();
    // With the two milliseconds from `start` this is still short of 15 s; the next 200 ms go past
    // it.
    await pass(14_900);
    expect(isMasked()).toBe(true);
    await pass(200);
    // Gives the mask time to leave the document after it has given up.
    await pass(400);
    expect([isMasked(), page.toasts]).toEqual([false, ["Agent disconnected. Attempting to reconnect..."]]);
    await page.agentServes(1, ACME);
    await page.context(2, null);
    expect(isMasked()).toBe(false);
  });
});

describe("access", () => {
  // The rows are a request that never got through, a server error, a page in place of data, and
  // data of the wrong shape. Only the last has a report code of its own.
  test.each([
    {
      answer: () => Promise.reject(new TypeError("Failed to fetch")),
      text: "Network error",
      code: "ACCESS_CONTEXT_FAILED",
    },
    {
      answer: async () => new Response("", { status: 500 }),
      text: "access-unavailable",
      code: "ACCESS_CONTEXT_FAILED",
    },
    {
      // The status is 200, so it is the body that shows that the service didn't answer.
      answer: async () => new Response("<p>Back soon</p>", { headers: { "content-type": "text/html" } }),
      text: "access-unavailable",
      code: "ACCESS_CONTEXT_FAILED",
    },
    { answer: async () => Response.json({}), text: "access-invalid-response", code: "SCHEMA_PARSE_FAILED" },
  ])("a first load that fails shows $text and is reported once", async ({ answer, text, code }) => {
    // Each request gets a new response, because a body can be read only once.
    const page = await start(({ fetch }) => fetch.mockImplementation(answer));
    // The 4.2 s leave room for repeated requests, which must still add up to a single report.
    await pass(3100);
    await pass(1100);
    expect(shown()).toContain(text);
    expect(page.reports()).toMatchObject([{ component: "access", code }]);
  });

  test("a refresh that fails keeps the last good access; one that disables the member blocks", async () => {
    const page = await start();
    await page.agentServes(1, ACME);
    // The body breaks off in the middle of the JSON, so the answer arrives but can't be parsed.
    page.fetch.mockImplementation(
      async () => new Response('{"accountId', { headers: { "content-type": "application/json" } }),
    );
    // A little over five minutes, in which the page asks for access again by itself.
    await pass(305_000);
    // The status tells of the failure while the context is still that of the last good answer,
    // which keeps the workbench open.
    expect(getAppState().access).toMatchObject({ status: "error", context: ACME });
    expect(shown()).toContain("Workbench");

    const member = { id: "m1", status: "disabled", displayName: " ", avatarUrl: null };
    // This answer is complete and readable, so it replaces the old access instead of being passed
    // over.
    page.fetch.mockImplementation(async () => Response.json(accessAnswer("c1", { member })));
    await pass(305_000);
    expect(shown()).toContain("Your member access is inactive.");
  });

  test("many refusals log out once, but a logout that failed is tried again", async () => {
    const page = await start();
    page.bridge("logout").mockRejectedValueOnce(new Error("busy"));
    // The code has spaces around it and must still be recognized.
    page.fetch.mockImplementation(async () => Response.json({ error: " ACCOUNT_SUSPENDED " }, { status: 403 }));
    for (let round = 0; round < 3; round++)
      await getApiClient()
        .get("/any")
        .catch(() => pass());
    // The first refusal starts a logout that fails, the second starts one that succeeds, and the
    // third finds nothing left to do. That makes two calls and two toasts for three refusals.
    expect(page.bridge("logout")).toHaveBeenCalledTimes(2);
    expect(page.toasts).toEqual(["Account suspended", "Account suspended"]);
  });
});

describe("a company switch", () => {
  test("two quick picks start one; it lasts until access and agent are there, and is acknowledged", async () => {
    const page = await start();
    await page.agentServes(1, ACME);
    page.bridge("switchCompany").mockResolvedValue({ status: "switched" });
    // Both picks are made before either can finish, so the second meets a switch that is already
    // running.
    await act(() => Promise.all([requestCompanySwitch("c2"), requestCompanySwitch("c3")]));
    expect(page.bridge("switchCompany").mock.calls).toEqual([[{ companyId: "c2" }]]);

    // Access is held back to show that an agent that is ready doesn't end the switch alone.
    const access = Promise.withResolvers<Response>();
    await page.agentServes(3, BETA);
    // Several requests may wait for the one response, so each gets a clone with a body of its own.
    page.fetch.mockImplementation(async () => (await access.promise).clone());
    page
      .bridge("getContextState")
      .mockResolvedValue({ contextReady: true, agentContext: BETA, contextLifecycleGeneration: 3 });
    // This event brings the attempt id that the acknowledgement must carry.
    await page.emit("onCompanySwitchDiagnostic", {
      attemptId: "t1",
      accountId: "a1",
      targetCompanyId: "c2",
      stage: "commit",
    });
    await page.emit("onAppContext", BETA);
    await pass(200);
    // Agent and session have arrived by now but access hasn't, so the blocker stays and nothing is
    // acknowledged.
    expect([isBlocking(), page.bridge("acknowledgeCompanySwitch").mock.calls]).toEqual([true, []]);

    access.resolve(Response.json(accessAnswer("c2")));
    await pass(1);
    // The blocker stays for a minimum time once shown, so it may outlast the switch itself.
    await pass(400);
    expect(isBlocking()).toBe(false);
    expect(page.bridge("acknowledgeCompanySwitch")).toHaveBeenLastCalledWith({
      attemptId: "t1",
      companyId: "c2",
      contextReady: true,
      portConnected: true,
      generation: 3,
      accessStatus: "ready",
    });
  });

  test("running work is asked about first; the answer is forced, and its failure is told", async () => {
    const page = await start();
    // The first call asks for confirmation and the second, forced one is rolled back.
    page
      .bridge("switchCompany")
      .mockResolvedValueOnce({ status: "confirmation_required", targetContext: BETA })
      .mockResolvedValueOnce({ status: "rolled_back", error: { message: "No room" } });
    await act(() => requestCompanySwitch("c2", "Beta"));
    await pass(500);
    // While the question is open no switch is running, so nothing may block the page, even after
    // 500 ms.
    expect([shown(), isBlocking()]).toEqual([expect.stringContaining('Switching to "Beta"'), false]);

    fireEvent.click(screen.getByText("Continue switching"));
    await pass();
    expect(page.bridge("switchCompany")).toHaveBeenLastCalledWith({ companyId: "c2", force: true });
    expect([page.toasts, screen.queryByRole("dialog")]).toEqual([["Switch company failed"], null]);
  });

  test("a logout takes the open question with it, and asks the services nothing more", async () => {
    const page = await start();
    await page.agentServes(1, ACME);
    // The scripted answer has a running browser in it, so the question comes before
    // `switchCompany` has been called at all.
    page.bridge("getSnapshot").mockResolvedValue({ runtimes: [{ status: "running" }] });
    await act(() => requestCompanySwitch("c2"));
    expect([shown(), page.bridge("switchCompany").mock.calls]).toEqual([expect.stringContaining("store browsers"), []]);

    // Clears only the recorded calls; the scripted answers stay, so a request after the logout
    // would be seen.
    page.fetch.mockClear();
    await page.emit("onLogoutComplete");
    await pass(1);
    expect([screen.queryByRole("dialog"), page.fetch.mock.calls]).toEqual([null, []]);
  });

  // A value of -1 means that the blocker never showed. The 200 ms switch has ended before the
  // blocker has stood for about 400 ms, so it stays until 550; the 700 ms switch is past that
  // minimum and the blocker goes as it ends.
  test.each([
    { lasts: 100, shownFrom: -1, shownUntil: -1 },
    { lasts: 200, shownFrom: 160, shownUntil: 550 },
    { lasts: 700, shownFrom: 160, shownUntil: 700 },
  ])("of $lasts ms shows the blocker from $shownFrom to $shownUntil ms", async ({ lasts, shownFrom, shownUntil }) => {
    await start();
    const { beginSwitch, finishSwitch } = useCompanySwitchStore.getState();
    act(() => beginSwitch("c2"));
    const shownAt: number[] = [];
    for (let time = 10; time <= 1000; time += 10) {
      await pass(10);
      // The switch ends before the sample of the same moment is taken, and the blocker is still
      // seen in that sample.
      if (time === lasts) act(finishSwitch);
      if (isBlocking()) shownAt.push(time);
    }
    expect([shownAt[0] ?? -1, shownAt.at(-1) ?? -1]).toEqual([shownFrom, shownUntil]);
  });
});

describe("signing in", () => {
  const signedOut = () => start(({ bridge }) => bridge("getAppContext").mockResolvedValue(null));

  test("only the newest attempt's failure counts, and a callback that leads nowhere ends after 30 s", async () => {
    const page = await signedOut();
    const first = Promise.withResolvers();
    page.bridge("openLoginBrowser").mockReturnValueOnce(first.promise);
    fireEvent.click(screen.getByText("Sign in"));
    // A click with `detail` 0, as `fireEvent` sends by default, passes for the keyboard; 1 stands
    // for a real pointer click.
    fireEvent.click(screen.getByText("Start sign-in again"), { detail: 1 });
    // The first attempt fails only after the second has begun, so its error must neither show a
    // toast nor end the sign-in.
    first.reject(new Error("lost"));
    await pass();
    expect(page.bridge("openLoginBrowser").mock.calls).toMatchObject([
      [{ trigger: "initial", uiContext: { inputMethod: "keyboard" } }],
      [{ trigger: "retry", uiContext: { inputMethod: "pointer" } }],
    ]);
    expect([page.toasts, shown()]).toEqual([[], expect.stringContaining("Signing in...")]);

    await page.emit("onLoginActivating");
    expect(shown()).toContain("Korvane is starting");
    // Nothing follows the activation, so the wait itself has to end the attempt.
    await pass(30_000);
    expect(page.toasts).toEqual(["Login failed. Please sign in again."]);

    page
      .bridge("openLoginBrowser")
      .mockResolvedValue({ status: "accepted", attemptId: "x", diagnosticId: "d", durationMs: 1 });
    fireEvent.click(screen.getByText("Sign in"));
    await pass();
    expect(page.toasts.at(-1)).toBe("Unable to open the browser");
  });

  test("access that is unavailable is asked for ever more slowly, behind a screen that stays", async () => {
    const page = await start(({ fetch }) => fetch.mockImplementation(async () => new Response("", { status: 404 })));
    const retry = screen.getByText("Retry");
    // Other requests go through the same fetch, so only those for access are counted.
    const asked = () => page.fetch.mock.calls.filter(([url]) => String(url).endsWith("/auth/me")).length;
    const counts = [asked()];
    for (let second = 0; second < 8; second++) {
      for (let step = 0; step < 11; step++) await pass(100);
      counts.push(asked());
    }
    // The samples are 1.1 s apart. New requests fall before 1.1 s, between 2.2 and 3.3 s and
    // between 6.6 and 7.7 s, which fits waits of about 1, 2 and 4 s.
    expect(counts).toEqual([1, 2, 2, 3, 3, 3, 3, 4, 4]);

    page.fetch.mockReturnValue(new Promise(() => {}));
    fireEvent.click(retry);
    await pass(1);
    // The button found at the start is still in the document while the fifth request is pending,
    // so the screen was not replaced by a loading one.
    expect([asked(), retry.isConnected]).toEqual([5, true]);
  });

  test("a sign-in whose session ends before its access is known has failed at once", async () => {
    const page = await start(({ bridge, fetch }) => {
      bridge("getAppContext").mockResolvedValue(null);
      // Access never arrives, so the session ends while the sign-in still waits for it.
      fetch.mockReturnValue(new Promise(() => {}));
    });
    await page.emit("onLoginActivating");
    await page.emit("onAppContext", ACME);
    await page.emit("onExpired");
    expect(shown()).toContain("Login failed. Please sign in again.");
  });

  test("a person whom the service has signed out reads why", async () => {
    const page = await start();
    // The answer is changed before the event goes out, so that a read prompted by the event finds
    // the expired session.
    page.bridge("getSnapshot").mockResolvedValue({ status: "expired", accessToken: null });
    await page.emit("onExpired");
    expect(shown()).toContain("Your sign-in is no longer valid.");
  });

  test("a session that can't be read is fatal, and a screen that throws asks for a reload", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    await start(({ bridge }) => bridge("getSnapshot").mockRejectedValue(new Error("no handler")));
    // Title and code follow each other without a space because `textContent` joins the texts of
    // neighboring elements.
    expect(shown()).toContain("Unable to startbridge-unavailable");
    // The parse error is thrown while the component renders, so it reaches the error boundary.
    act(() => useShellSlots.setState({ UpdateUiRoot: () => JSON.parse("{") }));
    expect(shown()).toContain("Please reload the app to continue.");
  });
});

test("a restored backup writes only its own keys, and the agent hears the company's language at the third try", async () => {
  const page = await start(({ bridge }) =>
    bridge("getPendingRendererPreferences").mockResolvedValue({
      language: {
        "korvane.language.c9": "zh-Hans",
        "korvane.language.": "en",
        "korvane.notifications.api-origin": "en",
      },
      workbenchLayout: { "korvane.workbench-layout.a1.c1": { wide: true } },
    }),
  );
  // The comparison covers the whole storage. The key without a company and the one with a foreign
  // prefix are dropped though their values are valid languages, and the layout object is stored as
  // JSON text.
  expect({ ...localStorage }).toEqual({
    "korvane.language.c9": "zh-Hans",
    "korvane.workbench-layout.a1.c1": '{"wide":true}',
  });

  // The three tries meet a refusal, a rejection and a success; null stands for the rejection,
  // since the mock turns it into one.
  const answers = [{ ok: false, error: { code: "INVALID_STATE" } }, null, { ok: true }];
  page.bridge("getLocale").mockResolvedValue("de-DE");
  page.bridge("control").mockImplementation(async ({ resource }) => {
    // Other requests to the agent never settle, so they use up none of the three answers.
    if (resource !== "preference") return new Promise(() => {});
    return answers.shift() ?? Promise.reject(new Error("port lost"));
  });
  await page.agentServes(1, ACME);
  await pass(10_000);
  const updates = page.bridge("control").mock.calls.filter(([{ resource }]) => resource === "preference");
  // Exactly three updates in 10 s show that the repeats stop at the first success. Each carries
  // `en`, although `getLocale` answers `de-DE`.
  expect(updates.map(([{ params }]) => params)).toEqual(Array(3).fill({ uiLocale: "en" }));
});
