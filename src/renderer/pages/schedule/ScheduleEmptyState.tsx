/*
 * Fills the schedule page when there are no tasks, with a drawing and a column of suggestions.
 * Each suggestion hands a prompt to the chat, so a task is made by talking to the agent and not in
 * a form. The prompts come from a query, and a last, fixed suggestion follows them.
 */
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { BellRingingIcon } from "@phosphor-icons/react/BellRinging";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { TrayIcon } from "@phosphor-icons/react/Tray";
import { range } from "es-toolkit";
import type { ReactNode } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { createViaChat } from "./header/createViaChat.ts";
import { useTaskGuidePrompts } from "./service/scheduleQueries.ts";

/**
 * Keyed by the icon name that comes with a prompt. The Record type hides that a name may be
 * missing here, so the lookup needs its fallback.
 */
const ICONS: Record<string, typeof TrayIcon> = { tray: TrayIcon, refresh: ArrowsClockwiseIcon };

/** Suggests what could run by itself. */
export function ScheduleEmptyState() {
  const { t } = useTranslation("schedule");
  // While the prompts load, or if they can't be read, the list is empty and only the fixed
  // suggestion shows; there is no loading or error state of its own.
  const prompts = useTaskGuidePrompts().data ?? [];
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-5 overflow-y-auto p-6 text-sm">
      <CalendarDrawing />
      <h2 className="text-center font-semibold text-base">{t("emptyStateTitle")}</h2>
      <div className="flex w-full max-w-100 flex-col gap-2">
        {prompts.map(({ id, name, icon, query }) => {
          // A name without an entry gets the bell, so a new icon name in the data doesn't break
          // the row.
          const Icon = ICONS[icon] ?? BellRingingIcon;
          return (
            <Suggestion key={id} onClick={() => createViaChat(query)}>
              <Icon aria-hidden size={16} className="shrink-0 text-gray-600" />
              <span className="min-w-0 flex-1">{name}</span>
              <span aria-hidden className="text-gray-500">
                ›
              </span>
            </Suggestion>
          );
        })}
        <Suggestion onClick={() => createViaChat(t("createScheduledTaskPrompt"))}>
          <PlusIcon aria-hidden size={16} className="shrink-0 text-gray-600" />
          {t("createViaChat")}
        </Suggestion>
      </div>
    </div>
  );
}

function Suggestion({ onClick, children }: { onClick(): void; children: ReactNode }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="focus-ring flex min-h-10 items-center gap-2.5 rounded-lg border border-border px-3 py-2 text-left hover:bg-gray-50"
    >
      {children}
    </button>
  );
}

/**
 * Fifteen dots in five columns make three rows. Dot 7 is the third of the second row, so the dark
 * one sits in the very middle.
 */
function CalendarDrawing() {
  return (
    <div aria-hidden className="w-18 overflow-hidden rounded-lg border border-border">
      <div className="h-3 border-border border-b bg-gray-100" />
      <div className="grid grid-cols-5 gap-1.5 p-2.5">
        {range(15).map((dot) => (
          <span key={dot} className={cn("size-1.5 rounded-full", dot === 7 ? "bg-gray-800" : "bg-gray-200")} />
        ))}
      </div>
    </div>
  );
}
