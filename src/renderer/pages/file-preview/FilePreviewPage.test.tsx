import { act, fireEvent, type RenderResult, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useAgentPauses } from "../../files/useAgentPauses.ts";
import { buildTabInput } from "../../workbench/open/buildTabInput.ts";
import { openFilePreview } from "../../workbench/open/openFilePreview.ts";
import { workspaceTabs } from "../../workbench/tabs/useWorkspaceTabsStore.ts";
import { FilePreviewPage } from "./FilePreviewPage.tsx";

const path = "/out/deck.pptx";

afterEach(() => {
  vi.unstubAllGlobals();
  workspaceTabs().reset({ hydrated: true });
});

function showTab(stat: () => Promise<object>, refusal = "") {
  const openFile = vi.fn(async () => refusal);
  vi.stubGlobal("filePreviewAPI", { stat });
  vi.stubGlobal("desktopAPI", { shell: { openFile } });
  workspaceTabs().openTab(buildTabInput({ kind: "file-preview", params: { path } }));
  return { openFile, ...render(<FilePreviewPage path={path} />) };
}

const external = async () => ({ status: "ready", resolvedPath: path, openDisposition: "external" });

test("a file that no tab can show is handed to the system once, and its tab closes", async () => {
  const { openFile } = showTab(external);
  expect(workspaceTabs().tabs).toHaveLength(1);
  await waitFor(() => expect(workspaceTabs().tabs).toEqual([]));
  expect(openFile.mock.calls).toEqual([[path]]);
});

test("a file that comes after a link has opened its tab is only shown in its folder", async () => {
  const stat = vi
    .fn<() => Promise<object>>(external)
    .mockResolvedValueOnce({ status: "not-found", path, fileName: "deck.pptx" });
  const shell = { openFile: vi.fn(async () => ""), showItemInFolder: vi.fn(async () => {}) };
  vi.stubGlobal("filePreviewAPI", { stat });
  vi.stubGlobal("desktopAPI", { shell });
  await openFilePreview({ path, workspaceOrigin: { type: "deeplink" } });
  expect(workspaceTabs().tabs).toHaveLength(1);
  render(<FilePreviewPage path={path} />);
  await waitFor(() => expect(workspaceTabs().tabs).toEqual([]));
  expect([shell.openFile.mock.calls, shell.showItemInFolder.mock.calls]).toEqual([[], [[path]]]);
});

const gone = (fileName = "") => ({ status: "not-found", path, fileName }) as const;

test.each<[string, (page: RenderResult) => void]>([
  ["the agent's turn", () => useAgentPauses.setState({ count: 1 })],
  ["another program", () => window.dispatchEvent(new Event("focus"))],
  [
    "a task, and that a link opens again,",
    ({ rerender }) => rerender(<FilePreviewPage path={path} initialStat={gone("new.pptx")} />),
  ],
])("a file that %s has changed is shown anew", async (_case, come) => {
  const names = ["old.pptx", "new.pptx"];
  const page = showTab(async () => gone(names.shift()));
  await screen.findByText("404");
  act(() => come(page));
  await waitFor(() => expect(names).toEqual([]));
});

test.each([
  ["the system can't open it", external, "No application opens this file"],
  ["it can't be looked at", () => Promise.reject("odd"), "Failed to inspect this file"],
])("when %s, the tab stays, says why and offers both ways out", async (_case, stat, reason) => {
  showTab(stat, reason);
  await screen.findByText(reason);
  expect(screen.getAllByRole("button")).toHaveLength(2);
  expect(workspaceTabs().tabs).toHaveLength(1);
});

test("a picture is drawn once it has come whole", async () => {
  const stat = {
    resolvedPath: "/out/a.png",
    fileName: "a.png",
    previewUrl: "app://file/a.png",
    size: 9,
    modifiedAt: 1,
  };
  showTab(async () => ({ ...stat, status: "ready", openDisposition: "tab", renderStrategy: "image-viewer" }));
  const picture = await screen.findByAltText("a.png");
  expect(picture.classList).toContain("invisible");
  fireEvent.load(picture);
  expect(picture.classList).not.toContain("invisible");
});
