import { delay } from "es-toolkit";
import { create } from "zustand";
import { createFeedbackSyncHandler } from "../../src/renderer/shell/chat-environment/turnFeedback.ts";
import { listCompanies } from "../../src/renderer/shell/companies/companyList.ts";
import { queryClient } from "../../src/renderer/shell/operations/queryClient.ts";
import { useShellSlots } from "../../src/renderer/shell/slots/shellSlots.ts";
import { getSessionScope, useReadyScope } from "../../src/renderer/shell/state/sessionScope.ts";
import { createObjectStorageClient, fetchUploadCredentials } from "../../src/renderer/shell/uploads/objectStorage.ts";
import { createHandoffUrl, openWebAdminHandoff } from "../../src/renderer/shell/web-admin/webAdminHandoff.ts";

/** What the page offers to features that aren't built yet. A test calls it in their place. */
const pageCode = {
  queryClient,
  listCompanies,
  fetchUploadCredentials,
  createObjectStorageClient,
  createHandoffUrl,
  openWebAdminHandoff,
  createFeedbackSyncHandler,
};

declare global {
  interface Window {
    standIns: typeof pageCode;
  }
}

/** Longer than the main process takes to close its database, so that a quit which doesn't wait loses the draft. */
const SLOW_WRITE_MS = 500;

const useDraft = create(() => ({ text: "", freezes: 0 }));

/** Fills the slots of the workbench and the composer, as these will. */
export function addStandIns(): void {
  window.standIns = pageCode;
  const slots = { Workbench: Composer, getComposerDraftStore: () => ({ freeze, flushAll }) };
  useShellSlots.setState(slots);
  // The real workbench comes once its code is loaded.
  useShellSlots.subscribe(({ Workbench }) => Workbench !== Composer && useShellSlots.setState(slots));
}

/** Holds its text in memory, and saves it only when it is asked to. */
function Composer() {
  const { text, freezes } = useDraft();
  const scope = useReadyScope();
  // They come with the signed-in window's code, and mount anew what they enclose: a click before that would be lost.
  const hasProviders = useShellSlots(({ ChatProviders }) => ChatProviders !== undefined);
  return (
    <textarea
      id={hasProviders ? scope?.companyId : undefined}
      readOnly={freezes > 0}
      value={text}
      onChange={({ target }) => useDraft.setState({ text: target.value })}
    />
  );
}

function freeze(): () => void {
  const count = (step: number) => useDraft.setState(({ freezes }) => ({ freezes: freezes + step }));
  count(1);
  return () => count(-1);
}

async function flushAll(): Promise<void> {
  const scope = getSessionScope();
  const { text } = useDraft.getState();
  if (!scope || !text) return;
  if (!document.querySelector("textarea")?.readOnly) throw new Error("The user could still type");
  await delay(SLOW_WRITE_MS);
  await window.chatComposerDraftAPI.save({ scope, draftKey: "new", draft: { version: 2, text } });
  useDraft.setState({ text: "" });
}
