/*
 * Shows the picker that the editor has open in a popup and hands the picked entry back to the
 * editor.
 */
import { useStore } from "zustand";
import type { ChatEditor } from "../editor/ChatEditor.ts";
import { FileReferencePicker } from "./FileReferencePicker.tsx";
import { PickerPopup, type PickerPopupProps } from "./PickerPopup.tsx";
import { SkillList } from "./SkillList.tsx";

/** The list that "/" or "@" has opened, if any. */
export function EditorLists({ editor, side }: { editor: ChatEditor; side: PickerPopupProps["side"] }) {
  // The results go unused: these calls make the component render again when either list changes,
  // which reading shownList alone wouldn't do.
  useStore(editor.skills.state);
  useStore(editor.files.state);
  const { shownList } = editor;
  if (!shownList) return null;
  return (
    <PickerPopup side={side} onClose={editor.closeLists}>
      {shownList === editor.skills ? (
        <SkillList choice={editor.skills} onSelect={editor.insertSkill} />
      ) : (
        <FileReferencePicker choice={editor.files} onSelect={editor.insertFileRef} />
      )}
    </PickerPopup>
  );
}
