/*
 * Drives the install flow from start to end message against scripted bridge calls and fake timers,
 * without a real agent. Each test calls prepare, starts an install, then moves the clock with pass
 * so that the polling loop takes its rounds. What counts as the result is the list of toasts, the
 * job in the store, the open tabs and the number of bridge calls. The cases cover a mixed outcome,
 * the choice of tab, overlapping jobs, an absent agent, a change of company and a refused start.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { ACME, BETA, beSignedIn, pass, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../../shell/state/useAppStateStore.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { makeTabInput } from "../../../workbench/tabs/model/tabsState.fixture.ts";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { appStoreClient } from "../../appstore/service/appStoreClient.ts";
import { isBatchInstalling, startTemplatesInstall, useTemplateInstalls } from "./templateInstalls.ts";

const template = (templateCode: string, appType?: string): BoardTemplate => ({
  templateCode,
  templateName: `The ${templateCode}`,
  description: null,
  previewUrl: null,
  previewImage: null,
  appType,
  installedCount: 0,
  isInstalled: false,
});

/**
 * The install store lives as long as the module, so it is put back to its initial state here; a
 * job left by one test would otherwise show up in the next. Of the application codes, just
 * AMAZON_VC is accessible, which is why a template for AMAZON_SC is refused later.
 */
function prepare() {
  const page = scriptPage();
  beSignedIn(ACME);
  useAppStateStore.getState().setAgentReady(true);
  useAppStateStore.getState().setContextReady(true);
  useTemplateInstalls.setState(useTemplateInstalls.getInitialState(), true);
  vi.useFakeTimers();
  vi.spyOn(appStoreClient, "listAccessibleAppCodes").mockResolvedValue(["AMAZON_VC"]);
  const start = page.bridge("startBatchInstall").mockResolvedValue({ jobId: "j1", total: 2 });
  return { ...page, start, status: page.bridge("getBatchInstallStatus") };
}

const running = { jobId: "j1", state: "running", total: 2, completed: 1, succeeded: 1, failed: 0, items: [] };
/**
 * One success and one failure give the mixed outcome. The job id is a parameter so that an answer
 * can belong to an older job.
 */
const ended = (jobId: string) => ({
  jobId,
  state: "completed",
  total: 2,
  completed: 2,
  succeeded: 1,
  failed: 1,
  items: [
    { templateCode: "a", state: "succeeded", nodeId: "n1" },
    { templateCode: "b", state: "failed", error: { code: "NOT_FOUND" } },
  ],
});
const both = { templates: [template("a", "AMAZON_VC"), template("b")], name: "Mine" };

test("each template goes to its own group, and one message names those that failed", async () => {
  const { start, status, toasts } = prepare();
  status.mockResolvedValueOnce(running).mockResolvedValue(ended("j1"));
  const onCompleted = vi.fn();
  await startTemplatesInstall({ ...both, target: { a: "g1", b: null }, onCompleted });
  expect(start.mock.calls).toEqual([
    [
      {
        items: [
          { templateCode: "a", name: "The a", parentNodeId: "g1" },
          { templateCode: "b", name: "The b", parentNodeId: null },
        ],
      },
    ],
  ]);
  await pass(1000);
  expect(useTemplateInstalls.getState().job).toEqual(running);
  // The second round comes at 2000 ms and ends the job, which stays in the store for another 3000
  // ms. At 6000 ms it is therefore gone, and status was asked twice.
  await pass(5000);
  expect([toasts, onCompleted.mock.calls.length, status.mock.calls.length]).toEqual([
    ["Installation started", "Installed 1, 1 failed"],
    1,
    2,
  ]);
  expect(toast.warning).toHaveBeenCalledWith(expect.objectContaining({ description: "Failed: The b" }));
  expect(useTemplateInstalls.getState().job).toBeNull();
});

test("a single board opens in a tab that bears its own name, and behind the page to which somebody has gone on", async () => {
  const { status } = prepare();
  const { openTab, activateTab } = workspaceTabs();
  openTab(makeTabInput("Inbox"));
  const inFront = () => workspaceTabs().activeTabId;
  const elsewhere = inFront();
  openTab(makeTabInput("Analysis"));
  const [item] = ended("j1").items;
  status.mockResolvedValue({ ...ended("j1"), total: 1, succeeded: 1, failed: 0, items: [item] });
  const install = () => startTemplatesInstall({ templates: [template("a")], name: "Mine", target: null });
  await install();
  // The install began while Analysis was in front. Leaving before the first round at 1000 ms must
  // keep the new tab from coming to the front.
  activateTab(String(elsewhere));
  await pass(1000);
  expect([workspaceTabs().tabs.map(({ title }) => title), inFront()]).toEqual([
    ["Inbox", "Analysis", "Mine"],
    elsewhere,
  ]);
  // This time nobody moves between start and end, so the tab that is already there, third in the
  // list, comes to the front.
  await install();
  await pass(1000);
  expect(inFront()).toBe(workspaceTabs().tabs[2]?.id);
});

test("a late answer neither takes the place of a newer job nor lets its own go unheard", async () => {
  const { start, status, toasts } = prepare();
  const late = Promise.withResolvers();
  status.mockReturnValueOnce(late.promise);
  await startTemplatesInstall({ ...both, target: null });
  await pass(1000);
  start.mockResolvedValue({ jobId: "j2", total: 2 });
  status.mockResolvedValue({ ...running, jobId: "j2" });
  await startTemplatesInstall({ ...both, target: null });
  // The store holds j2 by now. The answer for j1 must leave that job alone, yet still produce its
  // own closing toast.
  late.resolve(ended("j1"));
  await pass(1000);
  expect(useTemplateInstalls.getState().job).toMatchObject({ jobId: "j2", state: "running" });
  expect(toasts).toEqual(["Installation started", "Installation started", "Installed 1, 1 failed"]);
});

test("an agent that starts anew is asked again when it is back; a company that was left isn't", async () => {
  const { status, toasts } = prepare();
  // The context goes away while the request is under way, so the failure counts as an absence and
  // not as the end of the job. The rounds up to 5000 ms then skip the request, which leaves the
  // count at 1.
  status.mockImplementationOnce(async () => {
    useAppStateStore.getState().setContextReady(false);
    throw new Error("The agent has gone");
  });
  await startTemplatesInstall({ ...both, target: null });
  await pass(5000);
  expect(status).toHaveBeenCalledTimes(1);
  // Back again, the agent first answers that it isn't ready. That costs one round, and the next
  // one reads the running job, hence 2000 ms.
  status.mockRejectedValueOnce(Object.assign(new Error("Not ready"), { code: "AGENT_NOT_READY" }));
  status.mockResolvedValue(running);
  useAppStateStore.getState().setContextReady(true);
  await pass(2000);
  expect(useTemplateInstalls.getState().job).toEqual(running);
  // With another company signed in, the next round drops the job and stops without a toast.
  beSignedIn(BETA);
  await pass(1000);
  expect([useTemplateInstalls.getState().job, toasts]).toEqual([null, ["Installation started"]]);
});

test.each([
  ["an application that the member can't use", template("c", "AMAZON_SC"), undefined, "No access to AMAZON_SC"],
  ["an agent that says no", template("a"), "BOARD_LIMIT_EXCEEDED: Delete some first", "Delete some first"],
])("%s starts nothing, and says why", async (_, refused, message, shown) => {
  const { start, toasts } = prepare();
  if (message) start.mockRejectedValue(new Error(message));
  await startTemplatesInstall({ templates: [refused], name: "Mine", target: null });
  // Missing access is found before the agent is asked, hence 0 calls; a refusal by the agent
  // itself takes 1.
  expect([toasts, start.mock.calls.length]).toEqual([[shown], message ? 1 : 0]);
  expect(isBatchInstalling(useTemplateInstalls.getState())).toBe(false);
});
