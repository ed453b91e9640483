/*
 * Puts one value into a login field of a document proved earlier, once the browser has confirmed
 * that the document is unchanged. The order is first compared with the proof and the rules,
 * without a call to the browser. Within one timed operation, a box in a frame must then still be
 * its parent page's focused element, and the document's frame, loader, address, origin and context
 * must still match. After that the page script gets the value, with the proof's nonce and
 * challenge to compare once more inside the document.
 */
import { isPriceTrackerBoxUrl, isPriceTrackerParentOrigin, type PluginAutofillRuleFile } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { childFramesOf, frameFullUrl } from "../targets/frames.ts";
import { DocumentOperation, type InspectedTarget } from "./DocumentOperation.ts";
import { isPluginLoginSurfacePage } from "./isPluginLoginSurfacePage.ts";
import type { DocumentPlace, PluginAutofillDocument, PluginFieldFill } from "./PluginAutofillDocument.ts";

export interface FillOrder {
  document: PluginAutofillDocument;
  selector: string;
  value: string;
  ruleFiles: readonly PluginAutofillRuleFile[];
  isCurrent(): boolean;
}

const BUDGET_MS = 3000;

/** Writes the value only while all that was proved still holds: document, frame, focus and field. Never fails. */
export async function fillPluginAutofillField(connection: CdpConnection, order: FillOrder): Promise<boolean> {
  const { document, selector, value, ruleFiles, isCurrent } = order;
  const { url, origin, proofNonce, challenge } = document;
  if (selector !== document.focusedSelector || !isPluginLoginSurfacePage(url, ruleFiles)) return false;
  const isFilled = await DocumentOperation.run(connection, BUDGET_MS, isCurrent, async (operation) => {
    // Frame 0 is the page's own document, with no element around it to check.
    if (document.frameId !== 0 && !(await isBoxStillFocused(operation, order))) return false;
    const fill: PluginFieldFill = { url, origin, proofNonce, challenge, selector, value, deadline: operation.deadline };
    return operation.inspect(
      document.cdpTargetId,
      async (target) =>
        stillHolds(target, document, document.parent?.cdpFrameId) &&
        target.run(document.cdpUniqueContextId, "fill", fill),
    );
  });
  // The order may have lapsed during the write, so false doesn't prove that the field was left
  // untouched.
  return isFilled === true && isCurrent();
}

async function isBoxStillFocused(operation: DocumentOperation, { document, ruleFiles }: FillOrder): Promise<boolean> {
  const { parent, pageId, cdpFrameId, url } = document;
  if (!parent || !isPriceTrackerBoxUrl(url) || !isPriceTrackerParentOrigin(parent.origin, ruleFiles)) return false;
  return operation.inspect(
    pageId,
    async (page) =>
      stillHolds(page, parent) &&
      (await page.findFocusedFrameOwner(cdpFrameId, parent.cdpContextId)) === parent.backendNodeId,
  );
}

/**
 * A reload keeps a frame's id but gives it a new loader, so both are compared. Without a parentId
 * the frame must be a top one.
 */
function stillHolds({ tree, contextsOf }: InspectedTarget, place: DocumentPlace, parentId?: string): boolean {
  const frame = [tree.frame, ...childFramesOf(tree)].find(({ id }) => id === place.cdpFrameId);
  if (frame?.loaderId !== place.cdpLoaderId || frame.parentId !== parentId) return false;
  if (frameFullUrl(frame) !== place.url || frame.securityOrigin !== place.origin) return false;
  return contextsOf(frame.id).some(({ uniqueId }) => uniqueId === place.cdpUniqueContextId);
}
