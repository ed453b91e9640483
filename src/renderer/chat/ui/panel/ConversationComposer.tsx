/*
 * Wires the chat composer to one session. Typed messages go out through sendWritten, and those
 * that other pages have queued come through useInjectedPromptDispatch to sendQueued; both end in
 * the session's own send. Draft, requested mode, authorization and model choice belong to the
 * visit's composer and are only passed on here.
 */
import { memo, type RefObject, useEffect, useMemo } from "react";
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { translate } from "../../../i18n/i18n.ts";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { isFocusFree } from "../../../ui-kit/fieldInUse.ts";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { ChatSendOptions } from "../../runtime/session/ChatSendController.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import type { ChatSessionView } from "../../runtime/session/useChatSessionView.ts";
import { AuthorizationControl } from "../composer/authorization/AuthorizationControl.tsx";
import { ChatComposer } from "../composer/ChatComposer.tsx";
import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import { desktopComposerFiles } from "../composer/desktopComposerFiles.ts";
import { SelectionModelPicker } from "../composer/models/SelectionModelPicker.tsx";
import { buildFileReferenceItems } from "../composer/pickers/fileReferences.ts";
import { withProjectBinding } from "../composer/withProjectBinding.ts";
import { useInjectedPromptDispatch } from "./useInjectedPromptDispatch.ts";
import type { Visit } from "./Visit.ts";

/**
 * The composer takes these fields one by one. memo compares props shallowly, so with the whole
 * view as a prop it would be drawn whenever that object was replaced.
 */
type OfSession =
  "send" | "stop" | "canStop" | "archived" | "readonly" | "skills" | "loadSkills" | "contextStrip" | "sessionProject";

interface ConversationComposerProps extends Pick<ChatSessionView, OfSession> {
  visit: Visit;
  context: ChatSessionContext;
  composerRef: RefObject<ChatComposerHandle | null>;
  /** Of the session. */
  isLoaded: boolean;
  editable: boolean;
  isCovered: boolean;
  canSend: boolean;
}

/** The composer, bound to its session, and the way in for what other pages send. Streamed text doesn't draw it. */
export const ConversationComposer = memo(function ConversationComposer(props: ConversationComposerProps) {
  const { visit, context, composerRef, editable, isCovered, sessionProject, contextStrip } = props;
  const { host, composer } = visit;
  const { model, authorization } = composer;
  const texts = useTexts(chatControlTexts);
  const sessionFiles = useMemo(() => buildFileReferenceItems(contextStrip), [contextStrip]);
  // Falsy while no switch is pending. A typed message gets it through the composer's extraData, a
  // queued one in sendQueued.
  const extraData = model.pendingModelSwitch && { modelSwitch: model.pendingModelSwitch };

  // A card that was answered, or the button that led here, has taken the focus with it.
  useEffect(() => {
    // The focus is taken only while it is free, so nobody who writes in another field is
    // interrupted.
    if (editable && !isCovered && host.visible && isFocusFree()) composerRef.current?.focus();
  }, [editable, isCovered, host.visible, composerRef]);

  // The toast tells the user, and the error is thrown on so that the caller doesn't take the
  // message for sent.
  function sendWritten(...message: Parameters<ChatSessionView["send"]>): void {
    try {
      props.send(...message);
    } catch (error) {
      toast.warning(translate("chat:editor.sendUnconfirmed"));
      throw error;
    }
  }

  // Throws when the session takes no message, so that the dispatch learns of it. A queued message
  // doesn't pass through the composer, so its project, authorization and pending model switch are
  // put together here.
  function sendQueued(payload: ChatSendPayload, options: ChatSendOptions): void {
    // Asked of the runtime, since a session that has just been opened is drawn a frame behind it.
    const { canSend, sessionStatus } = context.runtime.getSnapshot().state.control;
    // A waiting session is refused even if canSend is true.
    if (!canSend || sessionStatus === "waiting" || props.readonly) throw new Error("The session takes no message now");
    // The payload's own data is spread last and wins for a key that both sides hold, such as
    // modelSwitch.
    const data = { ...withProjectBinding(extraData, sessionProject), ...payload.data };
    const authorizationPreference = payload.authorizationPreference ?? authorization.value;
    // Sending comes before the next two steps, so a send that throws leaves the requested mode and
    // the project's use as they were.
    props.send({ ...payload, authorizationPreference, data }, options);
    if (payload.requestedMode === "plan") composer.setRequestedMode("plan");
    if (sessionProject) host.onProjectUsed(sessionProject);
  }

  // What the cache holds of a session may not say yet that it waits, or is archived.
  const isUpToDate = props.isLoaded && (visit.sessionId === null || context.snapshotHydrated);
  // There are two gates: content for the composer waits for isComposerReady, a message to be sent
  // waits for sendAllowed. A new session, whose id is null, has no snapshot to wait for and counts
  // as up to date once it is loaded.
  useInjectedPromptDispatch({
    visitKey: host.newSessionKey,
    sessionId: visit.sessionId,
    composerRef,
    draftKey: composer.draftKey,
    isComposerReady: composer.isDraftLoaded && props.isLoaded,
    isFrozen: composer.isFrozen,
    sendAllowed: composer.isEditable && composer.isAgentReady && !composer.isAuthorizationPending && isUpToDate,
    send: sendQueued,
  });

  return (
    <ChatComposer
      ref={composerRef}
      {...desktopComposerFiles}
      editable={editable}
      isCovered={isCovered}
      lockedReason={props.archived ? texts("archivedSession") : undefined}
      canSend={props.canSend}
      canStop={props.canStop}
      beforeSend={model.beforeSend}
      onSend={sendWritten}
      onStop={props.stop}
      skills={props.skills}
      onSkillsOpen={props.loadSkills}
      sessionFiles={sessionFiles}
      onOpenFile={host.onOpenFile}
      initialProject={sessionProject}
      onProjectUsed={host.onProjectUsed}
      extraData={extraData}
      modelRef={model.selectedModelRef}
      modelDisplayName={model.selectedModelDisplayName}
      rightActions={(at) => <SelectionModelPicker {...at} selection={model} />}
      authorizationPreference={authorization.value}
      authorizationControl={!props.archived && <AuthorizationControl preference={authorization} />}
      restoreDraft={composer.storedDraft}
      onDraftChange={composer.onDraftChange}
      isUnsaved={composer.isUnsaved}
      requestedMode={composer.requestedMode}
      onRequestedModeChange={composer.setRequestedMode}
    />
  );
});
