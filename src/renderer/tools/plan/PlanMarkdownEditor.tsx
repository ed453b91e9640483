/*
 * Runs a Tiptap editor in a div whose content React doesn't render, and reports its text as
 * Markdown. One layout effect opens and closes the editor, and two more pass on the value and the
 * label. A text from outside goes through a PlanSource, which later writes the edited document
 * back. Typing is reported after a pause, leaving the field at once.
 */
import "./planEditor.css";
import { Editor } from "@tiptap/core";
import { debounce } from "es-toolkit";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { registerOpenDraft } from "../../shell/drafts/openDrafts.ts";
import { PlanSource } from "./PlanSource.ts";
import { planExtensions } from "./planExtensions.ts";

export interface PlanMarkdownEditorProps {
  label: string;
  value: string;
  /** Called in a pause of typing, and before the editor goes. */
  onChange(markdown: string): void;
  /** Also called before a quit and the like, which waits for what it returns. */
  onBlur(markdown: string): Promise<void>;
}

const PAUSE_MS = 400;

export function PlanMarkdownEditor({ label, value, onChange, onBlur }: PlanMarkdownEditorProps) {
  const frameRef = useRef<HTMLDivElement>(null);
  const openedRef = useRef<OpenedEditor>(null);
  const reportChange = useEffectEvent(onChange);
  const reportBlur = useEffectEvent(onBlur);

  // A layout effect ends before the page's own effects, which then know the last words.
  useLayoutEffect(() => {
    const opened = openEditor(frameRef.current, { onChange: reportChange, onBlur: reportBlur });
    openedRef.current = opened;
    return opened.close;
  }, []);
  // Must stand below the opening effect: effects run in order, so the ref is already set when this
  // first fills the editor.
  useLayoutEffect(() => openedRef.current?.show(value), [value]);
  useLayoutEffect(() => openedRef.current?.setLabel(label), [label]);

  return <div ref={frameRef} className="grid min-h-0 flex-1 grid-cols-1 overflow-y-auto" />;
}

type OpenedEditor = ReturnType<typeof openEditor>;

function openEditor(element: Element | null, report: Pick<PlanMarkdownEditorProps, "onChange" | "onBlur">) {
  const editor = new Editor({ element, extensions: planExtensions() });
  let source = new PlanSource(editor, "");
  /** What the owner holds: when it comes back as the value, it must not undo what has been typed since. */
  let known: string | undefined;

  // Notes the text before it is reported, so that `show` ignores it when it comes back as the
  // value.
  function write(): string {
    known = source.write(editor.state.doc);
    return known;
  }

  const reportSoon = debounce(() => report.onChange(write()), PAUSE_MS);
  let isChanged = false;
  // Runs on a blur without changes, too. The pending pause is cancelled, or it would report the
  // same text again.
  function leave(): Promise<void> {
    reportSoon.cancel();
    isChanged = false;
    return report.onBlur(write());
  }
  const leaveWithWindow = () => editor.isFocused && leave();

  editor.on("update", () => {
    isChanged = true;
    reportSoon();
  });
  editor.on("blur", leave);
  window.addEventListener("pagehide", leaveWithWindow);
  const unregister = registerOpenDraft({
    save: async () => isChanged && leave(),
    freeze() {
      // The second argument suppresses the update event, which would mark the plan as changed.
      editor.setEditable(false, false);
      return () => !editor.isDestroyed && editor.setEditable(true, false);
    },
  });

  return {
    show(markdown: string): void {
      if (markdown === known) return;
      known = markdown;
      source = new PlanSource(editor, markdown);
      // Loading a text is no edit: undo doesn't take it back, and no update event reports it.
      editor.chain().setMeta("addToHistory", false).setContent(source.content, { emitUpdate: false }).run();
    },
    setLabel(label: string): void {
      const attributes = { class: "plan-editor", role: "textbox", "aria-multiline": "true", "aria-label": label };
      editor.setOptions({ editorProps: { attributes } });
    },
    close(): void {
      reportSoon.cancel();
      // Has to come before `destroy`, since `write` reads the editor's document. The pause
      // cancelled above may have held the last words.
      if (isChanged) report.onChange(write());
      window.removeEventListener("pagehide", leaveWithWindow);
      unregister();
      editor.destroy();
    },
  };
}
