/*
 * Drives the skill pages against a scripted agent, with the real query cache, stores and sync
 * follower in between. `pageWith` sets up the page and answers each control action from a table;
 * the tests then emit sync events, click, or call the service, and check the screen, the requests
 * or the reports. Two tests skip the page and check `toSkillDetailItem` directly.
 */
import type { SkillSyncEvent } from "@korvane/protocol";
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { showLanguage } from "../../i18n/showLanguage.fixture.ts";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { useIsCut } from "../../ui-kit/useIsCut.ts";
import { workspaceTabs } from "../../workbench/tabs/useWorkspaceTabsStore.ts";
import { DeleteSkillDialog } from "./detail/DeleteSkillDialog.tsx";
import { toSkillDetailItem } from "./detail/SkillDetailItem.ts";
import { SkillDetailPage } from "./detail/SkillDetailPage.tsx";
import { SkillsPage } from "./library/SkillsPage.tsx";
import { followSkillChanges } from "./model/followSkillChanges.ts";
import { openSkillDetailTab } from "./service/skillActions.ts";
import { skillsService } from "./service/skillsService.ts";

// Each card calls it once when it is drawn.
vi.mock("../../ui-kit/useIsCut.ts", () => ({ useIsCut: vi.fn(() => false) }));
// A plain div takes the place of the Markdown component.
vi.mock("../../markdown/ChatMarkdown.tsx", () => ({ ChatMarkdown: "div" }));

/**
 * The least the agent tells of a skill. With no source given it counts as built in.
 */
const record = (name: string, source = "Korvane") => ({
  name,
  source,
  description: `About ${name}`,
  skillPath: `/skills/${name}/SKILL.md`,
});

/** `answers` has the data for each control action. */
function pageWith(answers: Record<string, unknown>, content?: ReactNode) {
  // The order matters: the answers are in place before the sign-in and the ready flag let the
  // queries run, and the follower listens before anything is drawn.
  const page = scriptPage();
  // Defaults for what the pages ask on their own; a test overrides them by using the same action
  // name.
  const all = { getStatus: [], getAccess: { state: "ready", sources: [], refreshedAt: 1 } };
  // The table is read anew for each call, so a test can change `answers` halfway. The await lets
  // an answer be a promise that the test settles later.
  page.bridge("control").mockImplementation(async ({ action }) => ({
    ok: true,
    data: await Reflect.get({ ...all, ...answers }, action),
  }));
  beSignedIn(ACME);
  useAppStateStore.getState().setContextReady(true);
  // Stops the follower after the test, or its listeners would still act in the next one.
  onTestFinished(followSkillChanges());
  render(<QueryClientProvider client={queryClient}>{content}</QueryClientProvider>);
  return page;
}

test("a sync counts up beside placeholders, draws only the cards that change, and ends with its own run", async () => {
  // The record from "AMAZON_VC" is there to show that the first tab leaves out skills from a
  // source it doesn't cover.
  const answers = { list: [record("c"), record("quiet"), record("hidden", "AMAZON_VC")] };
  const { emit } = pageWith(answers, <SkillsPage />);
  const sync = (type: SkillSyncEvent["type"], fields = {}) =>
    emit("onSkillSyncEvent", { type, operationId: "run", appType: "Korvane", ...fields });
  await screen.findByText("About quiet");
  expect(screen.queryByText("About hidden")).toBeNull();
  // Forgets the first drawing, so that the count below holds only what the sync caused.
  vi.mocked(useIsCut).mockClear();

  // Two to add and one to update make the 3 in the counts below. The two to add have no card yet
  // and get placeholders.
  await sync("skill.sync.plan", { entries: [{ appType: "Korvane", toAdd: ["a", "b"], toUpdate: ["c"] }] });
  await sync("skill.sync.skill.started", { skillCode: "c" });
  screen.getByLabelText("C is updating");
  await sync("skill.sync.skill.completed", { skillCode: "c", status: "success" });
  // One skill is done and none is running, so it shows 1. When "a" starts, the running one is
  // counted in, which gives 2.
  screen.getByText("Updating · 1 / 3");
  await sync("skill.sync.skill.started", { skillCode: "a" });
  screen.getByText("Updating · 2 / 3");
  await sync("skill.sync.skill.completed", { skillCode: "a", status: "failed", error: "Damaged" });
  screen.getByText("Sync failed");
  // The second argument tells the cards apart. "c" is drawn twice, once when its update starts and
  // once when it ends; "quiet" isn't drawn again at all.
  expect(vi.mocked(useIsCut).mock.calls.map(([, description]) => description)).toEqual(["About c", "About c"]);

  // The end of a different run must leave this one alone, so both placeholders stay, even that of
  // "a", which failed.
  await sync("skill.sync.completed", { operationId: "another" });
  // `followSync` rereads before it touches the store. Checking sooner could pass just because the
  // event hadn't been handled yet.
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  expect(screen.getAllByText("Initializing...")).toHaveLength(2);
  // The new list has to be there before the run ends, because that event sets off the reread which
  // brings the card of "b".
  answers.list = [...answers.list, record("b")];
  await sync("skill.sync.completed");
  await screen.findByText("About b");
  await waitFor(() => expect(screen.queryByText("Initializing...")).toBeNull());
});

test("a source that stays failed is reported once, and again after a new try", async () => {
  // The status stays "failed" throughout, so only the retry, which names "X" as started, can bring
  // about the second report.
  const { reports } = pageWith({ getStatus: [{ source: "X", state: "failed" }], sync: { started: ["X"] } });
  await skillsService.getSkillSyncStatuses();
  await skillsService.getSkillSyncStatuses();
  // Two reads, one report.
  expect(reports()).toMatchObject([{ code: "SKILL_SYNC_FAILED", context: { source: "X" } }]);
  await skillsService.retryAllSkillSync();
  await skillsService.getSkillSyncStatuses();
  expect(reports()).toHaveLength(2);
});

test("a skill with an old source id is shown as built in, and switched under the id that the agent gave", async () => {
  // "quorell" is one of the old ids that `normalizeSkillSource` maps to the built-in source.
  const get = { ...record("old", "quorell"), content: "", fileTree: [] };
  const setEnabled = { name: "old", enabled: false };
  const { bridge } = pageWith({ get, setEnabled }, <SkillDetailPage skillName="old" skillSource="quorell" />);
  await screen.findByText("Korvane");
  fireEvent.click(screen.getByLabelText("Disable Old"));
  // The request must carry the id as given, not the mapped one that the page shows.
  const request = { resource: "skill", action: "setEnabled", params: { ...setEnabled, source: "quorell" } };
  await waitFor(() => expect(bridge("control")).toHaveBeenCalledWith(request));
});

test("deleting closes that skill's tabs, though another is on screen by then", async () => {
  // Held open so that another tab can be opened while the deletion is under way.
  const deletion = Promise.withResolvers();
  pageWith({ delete: deletion.promise }, <DeleteSkillDialog name="mine" onClose={() => {}} />);
  // The personal skill has two tabs, one without a source and one with "personal"; both must
  // close. The built-in skill of the same name has to keep its tab.
  openSkillDetailTab({ name: "mine", title: "The copy" });
  openSkillDetailTab({ name: "mine", title: "From the library", controlSource: "personal" });
  fireEvent.click(await screen.findByText("Confirm delete"));
  openSkillDetailTab({ name: "mine", title: "Built in", controlSource: "Korvane" });
  await act(async () => deletion.resolve({ name: "mine" }));
  await waitFor(() => expect(workspaceTabs().tabs.map(({ title }) => title)).toEqual(["Built in"]));
});

test("a built-in skill has its Chinese name and description in a Chinese window, and its own heading in an English one", async () => {
  const detail = { ...record("create-cron"), content: "# Scheduled tasks", fileTree: [] };
  // The same record is converted both times, so only the window's language can make the
  // difference.
  const shown = () => {
    const { name, title, description } = toSkillDetailItem(detail, [], {
      syncBySource: new Map(),
      runtimeBySource: {},
    });
    return [name, title, description];
  };
  expect(shown()).toEqual(["create-cron", "Scheduled tasks", "About create-cron"]);
  await showLanguage("zh-CN");
  expect(shown()).toEqual(["create-cron", "定时任务", expect.stringMatching(/^创建或修改定时任务/)]);
});

test("the title is the first heading behind the front matter, and files stay inside the skill's folder", () => {
  // The comment line lies inside the front matter, and "#no" lacks the space a heading needs, so
  // neither is the title. The Windows line ends and the space after the title are there to be
  // dropped.
  const detail = {
    ...record("demo"),
    skillPath: "C:\\skills\\demo\\SKILL.md",
    content: "---\r\n# a comment\r\n---\r\n#no\r\n# Real title \r\n",
    fileTree: ["scripts/run.py", "README.md", "a/../../secret"].map((relativePath) => ({
      relativePath,
      kind: "files",
    })),
  };
  // "a/../../secret" climbs one level above the skill's folder and is left out. The other paths
  // take the backslashes of `skillPath`, and a file at the top falls into the group "files".
  expect(toSkillDetailItem(detail, [], { syncBySource: new Map(), runtimeBySource: {} })).toMatchObject({
    title: "Real title",
    fileTree: [
      { absolutePath: "C:\\skills\\demo\\scripts\\run.py", label: "run.py", group: "scripts" },
      { absolutePath: "C:\\skills\\demo\\README.md", label: "README.md", group: "files" },
    ],
  });
});
