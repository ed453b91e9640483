/*
 * Renders the detail page against faked service answers and checks what a member sees and can
 * open. `showDetail` sets up the services and the access, and the tests then act through the
 * screen and read the result there, in the tab and layout stores or in the recorded requests. They
 * cover a failed refetch on return, opening the first business page and asking an administrator
 * for activation.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useWorkbenchLayoutBoundStore } from "../../../workbench/layout/useWorkbenchLayoutBoundStore.ts";
import { openTab } from "../../../workbench/open/openTab.ts";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { renderPage } from "../appStorePage.fixture.tsx";
import { makeApplicationDetail } from "../service/applicationDetail.fixture.ts";
import { AppDetailPage } from "./AppDetailPage.tsx";

// Puts a plain `div` in place of the markdown renderer, so the introduction shows up as simple
// text.
vi.mock("../../../markdown/ChatMarkdown.tsx", () => ({ ChatMarkdown: "div" }));

const TOOL = { toolCode: "t", toolName: "Confirm an order", description: "", category: null, iconKey: null };

/**
 * `answer` is a function, so a test can change what later requests for the application receive.
 */
function showDetail(answer: () => unknown, access?: object) {
  const manager = { memberId: "m1", displayName: "Ann Lee", avatarUrl: null, email: "ann@example.com", phone: null };
  const managers = vi.fn(() => Response.json([manager]));
  const services = { "/app/list": () => [], "/permission-members": managers, "/app/AMAZON_VC": answer };
  return renderPage(<AppDetailPage appCode="AMAZON_VC" />, { services, access });
}

test("whoever comes back while the service is away keeps the page, and loses it with the right to see it", async () => {
  let answer: unknown = makeApplicationDetail({
    skills: [],
    tools: [TOOL, { ...TOOL, toolCode: "u", toolName: "Other" }],
  });
  const { fetch } = showDetail(() => answer);
  await openTab({ kind: "appstore-detail", params: { appCode: "AMAZON_VC" } });
  fireEvent.click(await screen.findByRole("tab", { name: "Tools" }));
  fireEvent.change(screen.getByLabelText("Search tools"), { target: { value: "confirm" } });
  // The tab was opened with nothing but the application's code, so this title can only have been
  // set afterwards.
  expect(workspaceTabs().tabs.map(({ title }) => title)).toEqual(["Vendor Central"]);

  const comeBack = async (status: number) => {
    answer = new Response("", { status });
    // Drops the calls of the first load, so that the wait below is met only by a request made
    // after the focus event.
    fetch.mockClear();
    await act(async () => void window.dispatchEvent(new Event("focus")));
    await waitFor(() => expect(fetch).toHaveBeenCalled());
  };
  await comeBack(502);
  // A 502 should change nothing on screen, so there is no element to wait for. The pause gives the
  // failure time to reach the page.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
  screen.getByText("Confirm an order");
  // "Other" is still filtered out, which shows that the chosen tab and the search text survived
  // the failed refetch.
  expect(screen.queryByText("Other")).toBeNull();
  await comeBack(404);
  await screen.findByText("Application not found");
});

test("the first page of an application's menus opens among the business tabs", async () => {
  const page = { id: "r1", code: "orders", name: "Orders", routingPath: "/erp/orders" };
  // The outer entry has no routing path, so the page to open has to be found among its children.
  const businessApps = [
    { code: "AMAZON_VC", name: "Vendor", resourceTree: [{ ...page, routingPath: null, id: "b", children: [page] }] },
  ];
  showDetail(() => makeApplicationDetail(), { businessApps });
  fireEvent.click(await screen.findByText("Open"));
  expect(workspaceTabs().tabs.at(-1)).toMatchObject({ kind: "erp", title: "Orders", payload: { url: "/erp/orders" } });
  expect(useWorkbenchLayoutBoundStore.getState().layoutState.railMode).toBe("business");
});

test("a member without rights is told whom to ask", async () => {
  const { fetch } = showDetail(() => makeApplicationDetail({ userAppStatus: "unactivated", description: "Sells" }));
  fireEvent.click(await screen.findByText("Contact to activate"));
  await screen.findByText("ann@example.com");
  screen.getByText("Contact administrators to activate");
  // `%3A` is an encoded colon. The code asked for is the one for managing the app market, as fits
  // activation rather than authorization.
  expect(fetch.mock.lastCall?.[0]).toContain("resourceCode=enterprise-apps%3Aapp-market%3Amanage");
  expect(screen.queryByRole("tab")).toBeNull();
});
