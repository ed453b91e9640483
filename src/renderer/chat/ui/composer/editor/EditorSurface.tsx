import { useStore } from "zustand";
import { cn } from "../../../../ui-kit/cn.ts";
import type { ChatEditor } from "./ChatEditor.ts";
import { ChipViews } from "./ChipViews.tsx";

export interface EditorSurfaceProps {
  editor: ChatEditor;
  /** Also the field's name. */
  placeholder: string;
  hidesPlaceholder?: boolean;
  className?: string;
}

/** Where the user writes. The field fills it, so that a press beside the text also sets the cursor. */
export function EditorSurface({ editor, placeholder, hidesPlaceholder, className }: EditorSurfaceProps) {
  const isEmpty = useStore(editor.isEmpty);
  return (
    <div className={cn("grid min-h-0 grid-cols-1 overflow-y-auto text-sm leading-5.5", className)}>
      <div
        id={editor.labelId}
        hidden={!isEmpty || hidesPlaceholder}
        aria-hidden
        className="pointer-events-none col-start-1 row-start-1 select-none px-3 text-gray-500"
      >
        {placeholder}
      </div>
      <div
        ref={editor.mount}
        className="col-start-1 row-start-1 *:h-full *:px-3 *:outline-none [&_a]:text-primary [&_a]:underline"
      />
      <ChipViews places={editor.chips.places} />
    </div>
  );
}
