import { useId, useLayoutEffect, useState } from "react";
import { useLatest } from "../../../../ui-kit/useLatest.ts";
import type { FileReferenceItem } from "../pickers/fileReferences.ts";
import type { ComposerSkill } from "../pickers/skillSources.ts";
import { ChatEditor, type ChatEditorOptions } from "./ChatEditor.ts";

export interface ChatEditorInputs extends ChatEditorOptions {
  editable: boolean;
  skills?: readonly ComposerSkill[];
  sessionFiles?: readonly FileReferenceItem[];
}

/** One editor for the life of the caller. It reads each callback when it needs it, so they may be new every time. */
export function useChatEditor(inputs: ChatEditorInputs): ChatEditor {
  const { editable, skills, sessionFiles } = inputs;
  const latest = useLatest(inputs);
  const labelId = useId();
  const [editor] = useState(() => new ChatEditor(() => latest.current, labelId));

  // Layout effects: a freeze has locked the editor by the time its update returns.
  useLayoutEffect(() => editor.setEditable(editable), [editor, editable]);
  useLayoutEffect(() => {
    if (skills && !latest.current.fetchSkills) editor.skills.offer(skills);
  }, [editor, skills, latest]);
  useLayoutEffect(() => editor.files.offer(sessionFiles ?? []), [editor, sessionFiles]);
  return editor;
}
