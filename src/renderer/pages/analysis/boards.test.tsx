/*
 * Runs the board tree, the board page, the template group dialog and the analysis page against
 * scripted bridge answers and a scripted fetch. A shared helper resets the tabs, signs in, sets
 * the first tree and renders, and each test then replaces single answers to play out failures,
 * late replies or changes made elsewhere. Trees are written as outlines, in which A(B) C puts B
 * under A and C beside A. The renders use the app's one query client, so a test can refetch to
 * bring in a changed tree.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { HttpError } from "../../shell/http/apiErrors.ts";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { openWorkspaceTarget } from "../../workbench/open/openWorkspaceTarget.ts";
import { workspaceTabs } from "../../workbench/tabs/useWorkspaceTabsStore.ts";
import { appStoreClient } from "../appstore/service/appStoreClient.ts";
import { AnalysisBoardPage } from "./board/AnalysisBoardPage.tsx";
import { AnalysisPage } from "./home/AnalysisPage.tsx";
import { TemplateGroupChooserDialog } from "./install/TemplateGroupChooserDialog.tsx";
import { analysisQueryKeys } from "./service/analysisQueries.ts";
import { makeBoardTree } from "./service/boardTree.fixture.ts";
import { BoardTreeNav } from "./tree/BoardTreeNav.tsx";

const treeOf = (outline: string) => ({ tree: { nodes: makeBoardTree(outline) } });

/**
 * Answers and state are set before rendering, since the content may ask for the tree as soon as it
 * mounts. The page is returned so that a test can change answers later.
 */
function show(content: ReactNode, outline: string) {
  const page = scriptPage();
  workspaceTabs().reset({ hydrated: true });
  beSignedIn(ACME);
  useAppStateStore.getState().setAgentReady(true);
  useAppStateStore.getState().setContextReady(true);
  page.bridge("getSnapshot").mockResolvedValue(treeOf(outline));
  page.bridge("isFavorite").mockResolvedValue(true);
  render(<QueryClientProvider client={queryClient}>{content}</QueryClientProvider>);
  return page;
}

const nav = <BoardTreeNav selectedNodeId={null} onClose={() => {}} onGoHome={() => {}} />;
const openTabs = () => workspaceTabs().tabs.map(({ title }) => title);
/**
 * The name is the node's id, so the open tabs can be compared with a list of ids.
 */
const openBoard = (nodeId: string) =>
  openWorkspaceTarget({ kind: "analysis-board", params: { nodeId, url: "", name: nodeId } });

/**
 * Hovers first, because a row has no actions button until it is reached.
 */
async function choose(node: string, entry: string): Promise<void> {
  await userEvent.hover(await screen.findByText(node));
  await userEvent.click(await screen.findByLabelText(`Open actions for ${node}`));
  await userEvent.click(await screen.findByRole("menuitem", { name: entry }));
}

test("a board's actions wait until it is reached, also by keys", async () => {
  show(nav, "A(B) C");
  await screen.findByText("C");
  expect(screen.queryAllByLabelText(/^Open actions/)).toEqual([]);
  // Tabs until the row of C has focus, so the test doesn't depend on how many stops come before
  // it. Two more steps lead to its actions button.
  while (document.activeElement?.textContent !== "C") await userEvent.tab();
  await userEvent.tab();
  await userEvent.tab();
  expect(screen.getByLabelText("Open actions for C")).toHaveFocus();
});

test("a rename is sent once, and its favorite and its tab follow, which also hears of others' renames", async () => {
  const { bridge } = show(nav, "A(B) C");
  // Only the node at index 0, B, gets the new name, as at is 0 there and so falsy; C stays as it
  // is. The id remains B.
  const named = (name: string) => ({
    tree: { nodes: makeBoardTree("B C").map((it, at) => (at ? it : { ...it, name })) },
  });
  bridge("renameNode").mockResolvedValue(named("New"));
  // The stored favorite has its own url, and the test expects it to be kept when the favorite is
  // added again under the new name.
  bridge("list").mockResolvedValue([{ itemId: "B", data: { name: "B", url: "/bi/a1/b.md" } }]);
  bridge("add").mockResolvedValue(undefined);
  openBoard("B");
  await choose("B", "Rename");
  const field = await screen.findByRole("textbox", { name: "Rename" });
  await waitFor(() => expect(field).toHaveFocus());
  await userEvent.clear(field);
  // The spaces around the name must not reach the service: the expected call has New alone.
  await userEvent.type(field, " New {Enter}");
  // A blur after Enter is a second way to finish the edit, and must not send the rename twice.
  fireEvent.blur(field);
  await screen.findByText("New");
  expect(bridge("renameNode").mock.calls).toEqual([[{ nodeId: "B", name: "New" }]]);
  await waitFor(() =>
    expect(bridge("add")).toHaveBeenCalledWith("dashboard", "B", { name: "New", url: "/bi/a1/b.md" }),
  );
  expect(openTabs()).toEqual(["New"]);
  // Stands for a rename made elsewhere: no call from this page, only a new reading of the tree.
  bridge("getSnapshot").mockResolvedValue(named("By the agent"));
  await queryClient.refetchQueries();
  await waitFor(() => expect(openTabs()).toEqual(["By the agent"]));
});

test("a deletion that fails costs no favorites, and one that succeeds closes the tabs of all that went", async () => {
  const { bridge, toasts } = show(nav, "A(B) C");
  for (const nodeId of ["A", "B", "C"]) openBoard(nodeId);
  // The first deletion fails and the next one succeeds, leaving C alone.
  bridge("deleteNode").mockRejectedValueOnce(new Error("NOT_FOUND: Gone")).mockResolvedValue(treeOf("C"));
  bridge("remove").mockResolvedValue(undefined);
  const removeAll = async () => {
    await choose("A", "Delete");
    await userEvent.click(screen.getByRole("radio", { name: /all child pages/ }));
    await userEvent.click(screen.getByRole("button", { name: "Delete" }));
    await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  };
  await removeAll();
  // After the failure: one message, no favorite removed, and the three tabs still open.
  expect([toasts, bridge("remove").mock.calls, openTabs()]).toEqual([["Failed to delete node"], [], ["A", "B", "C"]]);
  // The question reads the same until all of it is done.
  const choices: number[] = [];
  // Each removal takes 20 ms and then counts the radio buttons on screen. A and B are removed, so
  // two counts of 2 show that the question kept both its choices until the end.
  bridge("remove").mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    choices.push(screen.queryAllByRole("radio").length);
  });
  await removeAll();
  expect(choices).toEqual([2, 2]);
  expect(bridge("remove").mock.calls).toEqual([
    ["dashboard", "A"],
    ["dashboard", "B"],
  ]);
  expect(openTabs()).toEqual(["C"]);
});

test("what the agent puts into an empty group while its deletion is asked about isn't deleted with it", async () => {
  const { bridge } = show(nav, "A");
  await choose("A", "Delete");
  // B appears under A after the question was opened, when A was still empty.
  bridge("getSnapshot").mockResolvedValue(treeOf("A(B)"));
  await queryClient.refetchQueries();
  await screen.findByText("B");
  // A choice that came up now would take the click on "Delete".
  expect(screen.queryByRole("radio")).toBeNull();
  bridge("deleteNode").mockResolvedValue(treeOf("B"));
  await userEvent.click(screen.getByRole("button", { name: "Delete" }));
  // The mode keeps the children, so B outlives A although no choice was offered.
  expect(bridge("deleteNode").mock.calls).toEqual([[{ nodeId: "A", mode: "promote_children" }]]);
});

test("the tree in answer to a change isn't replaced by an older reading that comes later", async () => {
  const { bridge } = show(nav, "A");
  await screen.findByText("A");
  const late = Promise.withResolvers();
  // This reading stays open until the test resolves it, after the change has been answered.
  bridge("getSnapshot").mockReturnValueOnce(late.promise);
  void queryClient.refetchQueries();
  bridge("createNode").mockResolvedValue({ ...treeOf("A B"), affectedNode: makeBoardTree("B")[0] });
  await userEvent.click(screen.getAllByRole("button", { name: "New group" })[0] as HTMLElement);
  await userEvent.type(await screen.findByRole("textbox", { name: "Group name" }), "B{Enter}");
  await screen.findByText("B");
  // The older reading knows only A; if it were taken, B would vanish from the tree.
  late.resolve(treeOf("A"));
  await waitFor(() => expect(openTabs()).toEqual(["B"]));
  screen.getByText("B");
});

test("a late answer to an earlier search is dropped, and a search that fails says so", async () => {
  const { bridge } = show(nav, "A");
  const hit = (name: string) => ({ items: [{ nodeId: name, name, url: "", path: [] }], total: 1 });
  const first = Promise.withResolvers();
  // The first search hangs and later ones answer at once, so the replies arrive in reverse order.
  bridge("searchNodes").mockReturnValueOnce(first.promise).mockResolvedValue(hit("Second"));
  const field = screen.getByRole("combobox");
  await userEvent.type(field, "se");
  await waitFor(() => expect(bridge("searchNodes")).toHaveBeenCalledTimes(1));
  await userEvent.type(field, "c");
  await screen.findByText("Second");
  first.resolve(hit("First"));
  // Lets the promise callbacks of the late answer run, else the check could pass before that
  // answer had a chance to show up.
  await new Promise((resolve) => setTimeout(resolve));
  expect(within(screen.getByRole("listbox")).getAllByRole("option")).toHaveLength(1);
  screen.getByText("Second");
  bridge("searchNodes").mockRejectedValue(new Error("the service is away"));
  await userEvent.type(field, "d");
  await screen.findByText("The search failed. Please try again.");
});

test("a board that nobody has seen asks for no session, and one that can't be opened says why and is tried again", async () => {
  const board = (isActive: boolean, openedAt = 1) => (
    <QueryClientProvider client={queryClient}>
      <AnalysisBoardPage nodeId="A" name="A" url="/bi/a1/A.md" frameName="t" isActive={isActive} openedAt={openedAt} />
    </QueryClientProvider>
  );
  const { fetch, bridge } = show(null, "A");
  bridge("getRefreshToken").mockResolvedValue("r");
  fetch.mockResolvedValue(new Response("", { status: 403 }));
  const { rerender } = render(board(false));
  // An inactive board must not fetch; the wait gives a wrong request the time to happen.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(fetch).not.toHaveBeenCalled();
  rerender(board(true));
  await screen.findByText("Access forbidden");
  fetch.mockResolvedValue(new Response("", { status: 502 }));
  // A higher openedAt stands for opening the board again, which must try once more after the
  // refusal.
  rerender(board(true, 2));
  await screen.findByText("Failed to load dashboard");
  expect(screen.queryByText("Create asset")).toBeNull();
  fetch.mockResolvedValue(Response.json({ sessionId: "h1" }));
  await userEvent.click(screen.getByRole("button", { name: "Retry" }));
  await screen.findByTitle("A");
  rerender(board(true, 3));
  // The 403, the 502 and the successful retry make three. Opening the board again once it is shown
  // adds none.
  expect(fetch).toHaveBeenCalledTimes(3);
});

test("while the boards can't be read, one without a link doesn't pass for one that has yet to be made", async () => {
  const { fetch, bridge } = show(null, "A");
  bridge("getRefreshToken").mockResolvedValue("r");
  // Fails once and then answers, so the retry finds the board in the tree.
  bridge("getSnapshot")
    .mockRejectedValueOnce(new HttpError({ status: 400 }))
    .mockResolvedValue(treeOf("A"));
  fetch.mockResolvedValue(Response.json({ sessionId: "h1" }));
  render(
    <QueryClientProvider client={queryClient}>
      <AnalysisBoardPage nodeId="A" name="A" url="" frameName="u" isActive openedAt={1} />
    </QueryClientProvider>,
  );
  const retry = await screen.findByRole("button", { name: "Retry" });
  expect(screen.queryByText("Create asset")).toBeNull();
  await userEvent.click(retry);
  await screen.findByTitle("A");
});

test("a new board goes to the group that was just made; Escape gives up only the group's name", async () => {
  const onConfirm = vi.fn();
  const onClose = vi.fn();
  const dialog = (
    <TemplateGroupChooserDialog defaultName="Sales" isInstalling={false} onConfirm={onConfirm} onClose={onClose} />
  );
  const { bridge } = show(dialog, "A B");
  await screen.findByText("A");
  const nameGroup = async (text: string) => {
    await userEvent.click(screen.getAllByText("New group").at(-1) as HTMLElement);
    const field = await screen.findByLabelText("Group name");
    await waitFor(() => expect(field).toHaveFocus());
    await userEvent.type(field, text);
  };
  await nameGroup("never{Escape}");
  expect(screen.queryByLabelText("Group name")).toBeNull();
  expect(onClose).not.toHaveBeenCalled();
  // No group was made, so the board goes to A, as the first expected call shows.
  await userEvent.click(screen.getByText("Confirm"));

  bridge("createNode").mockResolvedValue({ ...treeOf("A B C"), affectedNode: makeBoardTree("C")[0] });
  await nameGroup("C");
  // The press only ends the naming: where the board goes is seen before it is made.
  await userEvent.click(screen.getByText("Confirm"));
  await screen.findByText("C");
  expect(onConfirm.mock.calls).toEqual([["Sales", "A"]]);
  // With the naming over, Enter in the name field confirms, now with the new group C.
  await userEvent.type(screen.getByLabelText("Name"), "{Enter}");
  expect(onConfirm.mock.calls).toEqual([
    ["Sales", "A"],
    ["Sales", "C"],
  ]);
});

test("however often its button is pressed, a template makes one board", async () => {
  vi.spyOn(appStoreClient, "listAccessibleAppCodes").mockResolvedValue([]);
  const { bridge } = show(<AnalysisPage />, "A");
  queryClient.setQueryData(analysisQueryKeys.templates, [{ templateCode: "sales", templateName: "Sales" }]);
  const start = bridge("startBatchInstall").mockResolvedValue({ jobId: "j1", total: 1 });
  await userEvent.click(await screen.findByRole("button", { name: "Install" }));
  // Clicks Confirm on each observed change of the page for as long as the button is there, so
  // presses also fall into the states between the first click and the closing of the dialog.
  const pressing = new MutationObserver(() => screen.queryByText("Confirm")?.click());
  pressing.observe(document.body, { subtree: true, childList: true, characterData: true });
  screen.getByText("Confirm").click();
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  pressing.disconnect();
  expect(start).toHaveBeenCalledOnce();
});
