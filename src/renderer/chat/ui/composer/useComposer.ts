/*
 * Joins the editor with the selected project and the two modes of a message. On the way out,
 * payloads and drafts from the editor get the modes added before the host sees them. On the way
 * in, a draft or content from the host sets the modes first and then fills the editor. The modes
 * are read from refs at the moment of use, so a change counts before the next render.
 */
import type { ChatSessionMode } from "@korvane/protocol";
import { useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { ChatComposerHandle, ChatComposerProps } from "./ChatComposerProps.ts";
import { composerPayloadFingerprint } from "./composerPayloadFingerprint.ts";
import { useChatEditor } from "./editor/useChatEditor.ts";
import { useComposerRequestedMode } from "./useComposerRequestedMode.ts";
import { useProjectBinding } from "./useProjectBinding.ts";
import { withProjectBinding } from "./withProjectBinding.ts";

/** All that the composer does: it puts project and modes on what the editor gives, restores drafts and serves the handle. */
export function useComposer(props: ChatComposerProps) {
  const { editable = true, restoreDraft, modelRef, modelDisplayName, authorizationPreference } = props;
  const { selectedProject, pickProject } = useProjectBinding(props);
  const { requestedMode, latestMode, setRequestedMode } = useComposerRequestedMode(props);
  /** Came with content from outside, and goes with the next message only. */
  const sessionMode = useRef<ChatSessionMode>(undefined);
  /** By their parts, which a host's copy shares. A draft of our own is never newer than what the editor shows. */
  const [reportedDrafts] = useState(() => new WeakSet<object>());

  const withModes = (payload: ChatSendPayload): ChatSendPayload => ({
    ...payload,
    ...(latestMode.current && { requestedMode: latestMode.current }),
    ...(sessionMode.current && { sessionMode: sessionMode.current }),
  });

  const editor = useChatEditor({
    ...props,
    editable,
    breaksLines: props.variant === "form",
    getEnvelope: () => ({
      data: withProjectBinding(props.extraData, selectedProject),
      ...(modelRef && { modelRef }),
      ...(modelDisplayName && { modelDisplayName }),
      ...(authorizationPreference && { authorizationPreference }),
    }),
    // Yields undefined without a project or when the host can't list files.
    onSearchProjectFiles: (query) => selectedProject && props.listProjectFiles?.(selectedProject.path, query),
    onSend(payload, options) {
      const usedMode = sessionMode.current;
      props.onSend(withModes(payload), options);
      // The host may bring in new content while it handles onSend. A different mode that came with
      // it belongs to the next message and has to stay.
      if (sessionMode.current === usedMode) sessionMode.current = undefined;
    },
    onAfterSend: () => selectedProject && props.onProjectUsed?.(selectedProject),
    onDraftChange(payload) {
      if (payload?.contentParts) reportedDrafts.add(payload.contentParts);
      // A chosen mode is worth keeping even with an empty editor, so it is reported as a draft
      // without text. With neither, the host gets null.
      const modeAlone = latestMode.current ? { text: "", data: {}, requestedMode: latestMode.current } : null;
      props.onDraftChange?.(payload ? withModes(payload) : modeAlone);
    },
  });

  function show(payload: ChatSendPayload): void {
    sessionMode.current = payload.sessionMode;
    // What was to be planned first isn't done at once because it comes back.
    if (payload.requestedMode === "plan") setRequestedMode("plan");
    editor.restorePayload(payload);
  }

  const lastRestored = useRef<string>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another draft is a reason to restore
  useLayoutEffect(() => {
    // A draft that this composer reported itself comes back with the same parts array. Restoring
    // it could overwrite what has been typed since.
    if (restoreDraft?.contentParts && reportedDrafts.has(restoreDraft.contentParts)) return;
    const fingerprint = restoreDraft ? composerPayloadFingerprint(restoreDraft) : undefined;
    // A draft is skipped if it was the last one handed in or equals what the editor shows. When
    // the host clears its draft, the remembered fingerprint becomes undefined, so the same draft
    // can be restored once more later.
    const known = [lastRestored.current, composerPayloadFingerprint(withModes(editor.getPayload()))];
    lastRestored.current = fingerprint;
    if (restoreDraft && !known.includes(fingerprint)) show(restoreDraft);
  }, [restoreDraft]);

  async function pickFile(): Promise<void> {
    // Picking several files has precedence over picking one. The result may be a single path or a
    // list, which flat() evens out, and a cancelled pick adds nothing.
    const picked = await (props.onPickFiles ?? props.onPickFile)?.();
    if (picked) editor.attachments.addPaths([picked].flat());
  }

  useImperativeHandle(
    props.ref,
    (): ChatComposerHandle => ({
      applyContent(items, options) {
        // A mode given with the content wins. Without one, the present mode stays only if the text
        // does too, as it belongs to that text.
        sessionMode.current = options?.sessionMode ?? (options?.keepsText ? sessionMode.current : undefined);
        return editor.applyContent(items, options);
      },
      // Unlike a restored draft, which the host already has, this content must be reported back to
      // it.
      restorePayload(payload) {
        show(payload);
        editor.reportDraft();
      },
      pickFile,
      addDroppedFiles: (files) => void (editable && editor.attachments.addFiles(files)),
      submit: editor.submit,
      getPayload: () => withModes(editor.getPayload()),
      focus: () => editor.focus(),
    }),
  );

  // The report takes the mode from latestMode, because requestedMode still has the value of the
  // last render here.
  function changeMode(mode: "plan" | undefined): void {
    setRequestedMode(mode);
    editor.reportDraft();
    editor.focus();
  }

  return { editor, selectedProject, pickProject, requestedMode, changeMode, pickFile };
}
