import { Autocomplete } from "@base-ui/react/autocomplete";
import type { BoardTreeNodeRef } from "@korvane/protocol";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useRef, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { POPUP_CARD } from "../../../ui-kit/overlays/popupCard.ts";
import { PAGE_GLYPHS } from "../../../workbench/registry/pageGlyphs.ts";
import { boardsTexts } from "../boardsTexts.ts";
import { useBoardSearch } from "./useBoardSearch.ts";

/** Finds boards and groups by name. Once it is clicked or typed into, the list below it shows the hits or the recent ones. */
export function BoardTreeSearch({ onSelect }: { onSelect(item: BoardTreeNodeRef): void }) {
  const { t } = useTranslation("analysis");
  const ownText = useTexts(boardsTexts);
  const [text, setText] = useState("");
  const [isOpen, setOpen] = useState(false);
  const field = useRef<HTMLDivElement>(null);
  const { query, recent, hits, isSearching, hasFailed } = useBoardSearch(text, isOpen);
  const items = query ? hits : recent;

  function heading() {
    if (!query) return t("recentAccess");
    if (isSearching) return t("searching");
    if (hasFailed) return ownText("searchFailed");
    return hits.length > 0 ? t("resultCount", { count: hits.length }) : t("noResults", { query: text });
  }

  return (
    <Autocomplete.Root
      items={items}
      mode="none"
      autoHighlight={query !== ""}
      itemToStringValue={({ name }: BoardTreeNodeRef) => name}
      value={text}
      // Choosing a hit leaves the text as it was typed.
      onValueChange={(value, { reason }) => reason === "input-change" && setText(value)}
      openOnInputClick
      open={isOpen}
      onOpenChange={setOpen}
    >
      <div ref={field}>
        <Autocomplete.Input
          aria-label={t("searchPlaceholder")}
          placeholder={t("searchPlaceholder")}
          onBlur={() => setOpen(false)}
          render={
            <Input prefix={<MagnifyingGlassIcon size={14} />} fieldClassName="h-7 px-2" inputClassName="text-xs" />
          }
        />
      </div>
      <Autocomplete.Portal>
        <Autocomplete.Positioner anchor={field} side="bottom" align="start" sideOffset={4} className="z-popover">
          <Autocomplete.Popup className={cn(POPUP_CARD, "w-90 p-1")}>
            <p role="status" className="wrap-anywhere px-2 py-1.5 text-muted-foreground text-xs">
              {heading()}
            </p>
            {!query && recent.length === 0 && <p className="px-2 pb-2 text-sm">{t("noRecentAccess")}</p>}
            <Autocomplete.List className="max-h-90 overflow-y-auto">
              {!isSearching &&
                items.map((item) => (
                  <Autocomplete.Item
                    key={item.nodeId}
                    value={item}
                    className="flex select-none items-center gap-2.5 rounded-md p-2 outline-none data-highlighted:bg-accent"
                    onClick={() => onSelect(item)}
                  >
                    <span className="grid size-7.5 shrink-0 place-items-center rounded-md border text-gray-600">
                      <PAGE_GLYPHS.board size={16} />
                    </span>
                    <span className="min-w-0 flex-1">
                      <span className="block truncate text-sm">{item.name}</span>
                      {item.path.length > 0 && (
                        <span className="block truncate text-muted-foreground text-xs">{item.path.join(" / ")}</span>
                      )}
                    </span>
                  </Autocomplete.Item>
                ))}
            </Autocomplete.List>
          </Autocomplete.Popup>
        </Autocomplete.Positioner>
      </Autocomplete.Portal>
    </Autocomplete.Root>
  );
}
