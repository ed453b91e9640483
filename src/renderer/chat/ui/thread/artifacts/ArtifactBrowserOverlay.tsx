/*
 * Lays a modal dialog over the area of its host, with a search field above the grouped output
 * files. The query lives here and goes down to `ArtifactGroupList`, which filters by it. Escape
 * and the button both call `onClose`, upon which the host drops the overlay, and with it the
 * query.
 */
import { ArrowsInSimpleIcon } from "@phosphor-icons/react/ArrowsInSimple";
import { type KeyboardEvent as ReactKeyboardEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { SearchInput } from "../../../../ui-kit/controls/SearchInput.tsx";
import { useFocusReturn } from "../../../../ui-kit/useFocusReturn.ts";
import { ArtifactGroupList } from "./ArtifactGroupList.tsx";
import type { ShownArtifacts } from "./artifactOrder.ts";

export function ArtifactBrowserOverlay({ onClose, ...files }: ShownArtifacts & { onClose: () => void }) {
  const { t } = useTranslation("chat");
  const [query, setQuery] = useState("");
  const search = useRef<HTMLInputElement>(null);

  useFocusReturn();
  useEffect(() => search.current?.focus(), []);
  useEffect(() => {
    const closeOnEscape = (event: KeyboardEvent) => {
      // While an input method is composing, Escape belongs to it and must not close the dialog.
      if (event.key !== "Escape" || event.isComposing) return;
      event.preventDefault();
      onClose();
    };
    // Before an open tooltip can keep the key to itself.
    window.addEventListener("keydown", closeOnEscape, true);
    // The capture flag has to match the one given on adding, or the listener would stay behind
    // after closing.
    return () => window.removeEventListener("keydown", closeOnEscape, true);
  }, [onClose]);

  return (
    <div
      role="dialog"
      aria-modal
      aria-label={t("artifact.allOutputFiles")}
      className="surface-frame absolute inset-0 z-20 flex flex-col"
      onKeyDown={keepTabInside}
    >
      <div className="flex items-center gap-2 px-4 py-3">
        <div className="min-w-0 flex-1">
          <SearchInput ref={search} value={query} placeholder={t("artifact.searchOutputFiles")} onChange={setQuery} />
        </div>
        <IconButton label={t("artifact.collapseAllOutputFiles")} onClick={onClose}>
          <ArrowsInSimpleIcon aria-hidden size={18} />
        </IconButton>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-4 pt-1 pb-4">
        <ArtifactGroupList {...files} query={query} />
      </div>
    </div>
  );
}

/**
 * Tab needs help just at the ends; in between, the browser moves the focus. With stops A, B, C,
 * Tab on C goes to A; Shift reverses the list, so A is last and leads to C.
 */
function keepTabInside(event: ReactKeyboardEvent<HTMLElement>): void {
  if (event.key !== "Tab") return;
  // Read anew at each press, because typing in the search changes which cards there are.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(":is(button, input):enabled")];
  if (event.shiftKey) stops.reverse();
  if (event.target !== stops.at(-1)) return;
  event.preventDefault();
  stops[0]?.focus();
}
