import { createStore } from "zustand/vanilla";
import type { PlanDocumentClient, PlanReference } from "../../chat/planDocumentClient.ts";

export interface PlanDraftState {
  text: string;
  isEditable: boolean;
  /** It isn't the plan that the user is asked about now. */
  hasNewer: boolean;
  /** Once the document has been read, a later read that fails changes nothing. */
  document: "unread" | "unreadable" | "read" | "replaced";
  hasSaveFailed: boolean;
}

/** The text of one plan while its tab is open. Nothing is written unless the plan may be edited at that moment. */
export function createPlanDraft(
  client: PlanDocumentClient,
  plan: PlanReference,
  opened: Pick<PlanDraftState, "text" | "isEditable">,
) {
  const store = createStore<PlanDraftState>(() => ({
    ...opened,
    hasNewer: false,
    document: "unread",
    hasSaveFailed: false,
  }));
  const { getState, setState } = store;
  const { sessionId } = plan;
  let savedText: string | undefined = opened.text;
  let latestRead = 0;

  return {
    store,
    setEditable: (isEditable: boolean, hasNewer = false) => setState({ isEditable, hasNewer }),
    edit: (text: string) => setState({ text }),

    async read(): Promise<void> {
      if (getState().document === "replaced") return;
      const thisRead = ++latestRead;
      const textBefore = getState().text;
      if (getState().document === "unreadable") setState({ document: "unread" });
      try {
        const { markdown, isUnsaved = false } = await client.read(plan);
        // What has been typed meanwhile is newer than the answer.
        const isTypedOver = getState().document === "read" && getState().text !== textBefore;
        if (thisRead !== latestRead || isTypedOver) return;
        savedText = isUnsaved ? undefined : markdown;
        setState({ text: markdown, document: "read", hasSaveFailed: isUnsaved });
      } catch (error) {
        console.error("[PlanTabHost] plan.md read failed", { sessionId, error });
        if (thisRead === latestRead && getState().document === "unread") setState({ document: "unreadable" });
      }
    },

    /** What the document holds belongs to a newer plan. This one is left as its message has it. */
    showReplaced(): void {
      latestRead++;
      setState({ text: opened.text, isEditable: false, hasNewer: true, document: "replaced", hasSaveFailed: false });
    },

    async save(): Promise<void> {
      const { text, isEditable } = getState();
      if (!isEditable) return;
      const about = { sessionId, characterCount: text.length };
      console.info("[PlanTabHost] queueing plan.md save", about);
      try {
        await client.queueWrite(plan, text);
        console.info("[PlanTabHost] plan.md save completed", about);
        savedText = text;
        setState({ hasSaveFailed: false });
      } catch (error) {
        console.error("[PlanTabHost] plan.md save failed", { ...about, error });
        setState({ hasSaveFailed: true });
      }
    },

    leave(): void {
      const { text, isEditable } = getState();
      // The client keeps a text that fails, and tries it again before the decision goes out.
      if (isEditable && text !== savedText) client.queueWrite(plan, text).catch(() => {});
    },
  };
}
