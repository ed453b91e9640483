/*
 * Finds the document behind a plugin's login request by sending a random challenge through the
 * extension's worker and looking for the document that can show it. The worker must first confirm
 * the request's scope and sender. Then the pages that the rules admit are inspected, either in
 * their main frame or in the price tracker boxes that hold the focus, and each candidate's
 * isolated worlds are asked for their proof. Matching documents gather in one list, and the result
 * is null unless exactly one was found. The whole search shares one time budget and ends with the
 * caller's isCurrent.
 */
import { randomBytes } from "node:crypto";
import {
  isPriceTrackerBoxUrl,
  isPriceTrackerFrameAllowed,
  isPriceTrackerParentOrigin,
  openRecord,
  type PluginAutofillRuleFile,
  type PluginAutofillScope,
  type PluginAutofillSender,
  PRICE_TRACKER_BOX_PATH,
  z,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord, readRecords } from "../connection/cdpFields.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { type CdpFrame, type CdpIsolatedContext, childFramesOf, frameFullUrl } from "../targets/frames.ts";
import { withWorkerSession } from "../targets/sessions.ts";
import { CdpTargetInfo, isBrowserExtensionWorker, listTargets } from "../targets/targetInfo.ts";
import { DocumentOperation, type InspectedTarget } from "./DocumentOperation.ts";
import { isPluginLoginSurfacePage } from "./isPluginLoginSurfacePage.ts";
import loginField from "./loginField.page.ts?script";
import type {
  DocumentPlace,
  PluginAutofillDocument,
  PluginAutofillDocumentRequest,
  PluginAutofillSelectors,
} from "./PluginAutofillDocument.ts";

export interface DocumentQuestion {
  scope: PluginAutofillScope;
  sender: PluginAutofillSender;
  request: PluginAutofillDocumentRequest;
  selectors: PluginAutofillSelectors;
  ruleFiles: readonly PluginAutofillRuleFile[];
  isCurrent(): boolean;
}

const BUDGET_MS = 5000;

const DocumentProofAnswer = openRecord({
  proof: openRecord({ nonce: z.string(), challenge: z.string() }),
  url: z.string(),
  origin: z.string(),
  focusedSelector: z.string().nullable(),
});

/**
 * Finds the one document that asks. A fresh challenge goes into our extension's worker, and only the extension can
 * carry it from there into that document. Never fails.
 */
export async function resolvePluginAutofillDocument(
  connection: CdpConnection,
  question: DocumentQuestion,
): Promise<PluginAutofillDocument | null> {
  const { sender, request, selectors, ruleFiles, isCurrent } = question;
  const boxUrl = sender.origin + PRICE_TRACKER_BOX_PATH;
  // Without a selector for the requested field the browser isn't asked at all.
  if (!selectors[request.field]) return null;
  if (sender.frameId !== 0 && !isPriceTrackerFrameAllowed(request.pluginId, boxUrl, ruleFiles)) return null;
  return DocumentOperation.run(connection, BUDGET_MS, isCurrent, (operation) =>
    new DocumentSearch(operation, question).run(),
  );
}

class DocumentSearch {
  /**
   * Made anew for each search, so a proof left from an earlier one doesn't match. The 24 bytes
   * give 32 characters.
   */
  private readonly challenge = randomBytes(24).toString("base64url");
  private readonly found: PluginAutofillDocument[] = [];

  constructor(
    private readonly operation: DocumentOperation,
    private readonly question: DocumentQuestion,
  ) {}

  async run(): Promise<PluginAutofillDocument | null> {
    const { sender, ruleFiles } = this.question;
    const targets = readRecords(CdpTargetInfo, await listTargets(this.operation));
    const [worker, ...moreWorkers] = targets.filter((target) => isBrowserExtensionWorker(target));
    // The probe has to come before the pages are asked, as it hands the challenge to the worker.
    // With two workers it would be unclear which one to ask, so that ends the search too.
    if (!worker || moreWorkers.length > 0 || !(await this.probe(worker.targetId))) return null;
    const boxes = targets.filter(({ type, url }) => type === "iframe" && isPriceTrackerBoxUrl(url));
    for (const { targetId, type, url } of targets) {
      if (type !== "page" || !isPluginLoginSurfacePage(url, ruleFiles)) continue;
      await this.operation.inspect(targetId, async (page) => {
        // The target list may be out of date by now, so the address is checked again in the page's
        // own frame tree.
        if (!isPluginLoginSurfacePage(frameFullUrl(page.tree.frame), ruleFiles)) return;
        await (sender.frameId === 0 ? this.askFrame(targetId, page, page.tree.frame) : this.askBoxes(page, boxes));
      });
    }
    // Two matches are treated like none, since nothing here tells which of them asked.
    return this.found.length === 1 ? (this.found[0] ?? null) : null;
  }

  /** Whether the worker knows the request, as one of this launch and this sender. */
  private probe(workerId: string): Promise<boolean> {
    const { operation, challenge } = this;
    const { scope, sender, request } = this.question;
    return withWorkerSession(operation, workerId, async (sessionId) => {
      // The target is looked up again inside the session, before the nonce and challenge are
      // handed to it.
      const { targetInfo } = await operation.send("Target.getTargetInfo", { targetId: workerId });
      if (!isBrowserExtensionWorker(targetInfo)) return false;
      const expression = scriptCall(`${loginField}.probe`, { nonce: request.nonce, challenge });
      // The comparison is deep and exact: a differing scope or sender, or an additional key, makes
      // the probe fail.
      return isEqual(await evaluateInSession(operation, sessionId, { expression }), { scope, sender, challenge });
    });
  }

  private async askBoxes(page: InspectedTarget, boxTargets: CdpTargetInfo[]): Promise<void> {
    const { request, ruleFiles } = this.question;
    const main = page.tree.frame;
    if (new URL(main.url).origin !== main.securityOrigin) return;
    if (!isPriceTrackerParentOrigin(main.securityOrigin, ruleFiles, request.pluginId)) return;
    // The holder is the target whose session reaches the box: the page itself, or the box's own
    // target. The parentId check ties a box from the browser-wide list to this very page.
    const askBox = async (holder: InspectedTarget, box: CdpFrame) => {
      if (box.parentId !== main.id || !isPriceTrackerBoxUrl(frameFullUrl(box))) return;
      // The main frame can have several isolated worlds. The one that names the box as focused
      // goes into the parent record, which the fill compares again later.
      for (const context of page.contextsOf(main.id)) {
        const backendNodeId = await page.findFocusedFrameOwner(box.id, context.id);
        if (backendNodeId)
          await this.askFrame(page.targetId, holder, box, { ...placeOf(main, context), backendNodeId });
      }
    };
    // Boxes that share the page's process are in its frame tree. The others are targets of their
    // own, each with the box as the top frame of its tree.
    for (const box of childFramesOf(page.tree)) await askBox(page, box);
    for (const { targetId } of boxTargets) await this.operation.inspect(targetId, (own) => askBox(own, own.tree.frame));
  }

  private async askFrame(
    pageId: string,
    holder: InspectedTarget,
    frame: CdpFrame,
    parent?: PluginAutofillDocument["parent"],
  ): Promise<void> {
    const { challenge } = this;
    const { scope, sender, request, selectors } = this.question;
    if (frame.securityOrigin !== sender.origin) return;
    // Outside the extension's world the script answers null, and the loop goes on to the next
    // context.
    for (const context of holder.contextsOf(frame.id)) {
      const place = placeOf(frame, context);
      const answer = readRecord(
        DocumentProofAnswer,
        await holder.run(context.uniqueId, "prove", Object.values(selectors)),
      );
      // Both parts must match: the nonce ties the proof to this request, the challenge to this
      // search.
      if (!answer || !isEqual(answer.proof, { nonce: request.nonce, challenge })) continue;
      // The place was read from the frame tree before the script ran. If the address differs, it
      // no longer describes the document that answered.
      if (answer.url !== place.url || answer.origin !== place.origin) continue;
      const proven = { focusedSelector: answer.focusedSelector, proofNonce: request.nonce, challenge };
      // The place is spread after the sender, so url and origin are those of the frame tree.
      this.found.push({ ...scope, ...sender, ...place, ...proven, pageId, cdpTargetId: holder.targetId, parent });
    }
  }
}

function placeOf(frame: CdpFrame, context: CdpIsolatedContext): DocumentPlace {
  return {
    url: frameFullUrl(frame),
    origin: frame.securityOrigin,
    cdpFrameId: frame.id,
    cdpLoaderId: frame.loaderId,
    cdpContextId: context.id,
    cdpUniqueContextId: context.uniqueId,
  };
}
