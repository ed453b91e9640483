import { chatRequest } from "@korvane/agent-core/testing";
import { BiHandoffMessage, type BoardTemplate, type BoardTreeNode, checked } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { connect, patiently, run } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { openCompanyList } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { reportedCodes } from "./processWatching.ts";

/** Frames the board as its page does, and asks it for its card as soon as it has announced itself. */
async function cardOfFramedBoard({ page, services }: Korvane, targetPath: string) {
  const handoff = { account: "a1", company: "c1", targetPath, expiresAt: Number.MAX_SAFE_INTEGER };
  services.patchState({ handoffs: { board: handoff } });
  const askForCard = (src: string) =>
    new Promise((resolve) => {
      const frame = Object.assign(document.createElement("iframe"), { src });
      addEventListener("message", ({ source, origin, data }) => {
        if (source !== frame.contentWindow) return;
        if (data.type !== "KORVANE_BI_CAPABILITIES") return resolve(data);
        const { boardUrl, registrationId } = data;
        const question = {
          type: "KORVANE_BI_REQUEST_BOARD_CARD",
          version: 2,
          requestId: "r",
          boardUrl,
          registrationId,
        };
        frame.contentWindow?.postMessage(question, origin);
      });
      document.body.append(frame);
    });
  const answer = await page.evaluate(askForCard, `${services.consoleUrl}/desktop/handoff?sessionId=board`);
  return checked(BiHandoffMessage, answer);
}

test("a board from the chat is served by the console, and a company switch during an install asks first", async () => {
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02", KORVANE_AGENT_SEED: "demo" } });
  const { page, services } = app;
  await connect(app);
  await page.call("agentAPI.control", { resource: "preference", action: "update", params: { uiLocale: "en" } });
  await run(app, chatRequest("board"));
  const reports: BoardTreeNode = (await page.call("dashboardTreeAPI.getSnapshot")).tree.nodes.at(-1);
  expect(reports).toMatchObject({ name: "Reports", children: [{ name: "Sales overview", hasPublishedContent: true }] });
  const modules = [{ title: "Key figures" }, { title: "Best sellers" }, { title: "What to watch" }];
  expect(await cardOfFramedBoard(app, reports.children[0]?.url ?? "")).toMatchObject({
    biDashboard: { title: "Sales overview", context: { modules } },
  });

  const templates: BoardTemplate[] = (await page.call("dashboardInstallAPI.listTemplates")).items;
  const items = templates.map(({ templateCode, templateName: name }) => ({ templateCode, name, parentNodeId: null }));
  // Each upload takes two seconds until the question has been seen.
  services.addFault({ path: "/boards/*", delayMs: 2_000 });
  await openCompanyList(page);
  await untilShown(page, "Beta Trading");
  const { jobId } = await page.call("dashboardInstallAPI.startBatchInstall", { items });
  await clickOn(page, "Beta Trading");
  await untilShown(page, "Any template installation in progress will stop");
  services.clearFaults();
  await clickOn(page, "Cancel");
  await untilGone(page, "Continue switching");

  await vi.waitFor(async () => {
    const status = await page.call("dashboardInstallAPI.getBatchInstallStatus", { jobId });
    expect(status).toMatchObject({ state: "completed", succeeded: 5, failed: 1 });
    expect(status.items.at(-1)).toMatchObject({ templateCode: "returns-analysis", state: "failed" });
  }, patiently);
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);
