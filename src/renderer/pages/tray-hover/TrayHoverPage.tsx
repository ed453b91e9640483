import { ChatTextIcon } from "@phosphor-icons/react/ChatText";
import { useEffect, useState } from "react";
import { TRAY_HOVER_ROW_HEIGHT, type TrayHoverUpdate } from "#shared/trayHover.ts";

const ROW_SIZE = { height: TRAY_HOVER_ROW_HEIGHT };

/** The whole content of the tray's hover window. Every text comes from the main process, which also hides it. */
export function TrayHoverPage() {
  const [{ messages, emptyLabel, revision }, setList] = useState<TrayHoverUpdate>({
    messages: [],
    emptyLabel: "",
    revision: 0,
  });

  useEffect(() => {
    const stopListening = window.trayHover.onUpdate(setList);
    window.trayHover.ready();
    const closeOnEscape = ({ key }: KeyboardEvent) => {
      if (key === "Escape") window.trayHover.close();
    };
    window.addEventListener("keydown", closeOnEscape);
    return () => {
      stopListening();
      window.removeEventListener("keydown", closeOnEscape);
    };
  }, []);

  return (
    <main className="fixed inset-[5px] select-none overflow-y-auto rounded-lg border bg-background p-[7px]">
      {messages.length === 0 && (
        <p style={ROW_SIZE} className="flex items-center px-2.5 text-muted-foreground">
          {emptyLabel}
        </p>
      )}
      {messages.map((label, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: a message is known here only by its place, and labels may repeat
          key={index}
          type="button"
          style={ROW_SIZE}
          className="flex w-full items-center gap-2 rounded-md px-2.5 text-left outline-none hover:bg-accent focus-visible:bg-accent"
          onClick={() => window.trayHover.open(index, revision)}
        >
          <span className="grid size-6 shrink-0 place-items-center rounded-full bg-primary-tint text-primary">
            <ChatTextIcon aria-hidden size={14} weight="fill" />
          </span>
          <span className="truncate">{label}</span>
        </button>
      ))}
    </main>
  );
}
