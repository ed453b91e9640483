/*
 * Shows a short, sorted selection of the output files in up to three rows: pictures, videos, other
 * files. When some are left out, a button with their number ends the last row. It hands on the
 * full list, not the selection, either to the browser that the context offers or to a popover with
 * a search of its own.
 */
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { type ComponentProps, use, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../../ui-kit/controls/SearchInput.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../../ui-kit/overlays/Popover.tsx";
import { ArtifactBrowserContext } from "./ArtifactBrowserHost.tsx";
import { ArtifactCards } from "./ArtifactCards.tsx";
import { ArtifactGroupList } from "./ArtifactGroupList.tsx";
import { type ShownArtifacts, sortArtifactsForPreview, viewOf } from "./artifactOrder.ts";

/** The first few output files, pictures first, and a button to all of them. Nothing for an empty list. */
export function ArtifactList({ visibleCount = 6, ...files }: ShownArtifacts & { visibleCount?: number }) {
  if (files.artifacts.length === 0) return null;
  // The limit holds for the three rows together, not for each. Sorting comes first, so it decides
  // which files are cut: of nine, six stay by default and the button says +3.
  const kept = sortArtifactsForPreview(files.artifacts).slice(0, visibleCount);
  const hiddenCount = files.artifacts.length - kept.length;
  // The button sits in the "file" row even when no file card does; a row without any child hides
  // itself.
  return (
    <div className="flex flex-col gap-2">
      {(["image", "video", "file"] as const).map((view) => (
        <div key={view} className="flex flex-wrap gap-2 empty:hidden">
          <ArtifactCards {...files} artifacts={kept.filter((artifact) => viewOf(artifact) === view)} />
          {view === "file" && hiddenCount > 0 && <MoreArtifacts hiddenCount={hiddenCount} files={files} />}
        </div>
      ))}
    </div>
  );
}

/** Opens the browser over the conversation or, where there is none, a popover. */
function MoreArtifacts({ hiddenCount, files }: { hiddenCount: number; files: ShownArtifacts }) {
  const { t } = useTranslation("chat");
  const openBrowser = use(ArtifactBrowserContext);
  const [query, setQuery] = useState("");
  // Null means that no host stands around the list. The hooks above must run before this return,
  // in the same order on each render.
  if (openBrowser) return <MoreButton count={hiddenCount} onClick={() => openBrowser(files)} />;
  // Opening and closing both clear the query, so the popover starts with the full list each time.
  return (
    <Popover onOpenChange={() => setQuery("")}>
      <PopoverTrigger render={<MoreButton count={hiddenCount} />} />
      <PopoverContent
        align="end"
        aria-label={t("artifact.allOutputFiles")}
        className="max-h-[min(480px,var(--available-height))] w-92 gap-3 overflow-y-auto"
      >
        <SearchInput value={query} placeholder={t("artifact.searchOutputFiles")} onChange={setQuery} />
        <ArtifactGroupList {...files} query={query} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * `PopoverTrigger` passes its handlers and attributes through the rendered element's props, so
 * they must reach the `Button`, or a click wouldn't open the popover. The look and label come
 * after the spread and win over them.
 */
function MoreButton({ count, ...props }: ComponentProps<"button"> & { count: number }) {
  const { t } = useTranslation("chat");
  return (
    <Button
      {...props}
      variant="outline"
      aria-label={t("artifact.showMore", { count })}
      className="group/more size-13 rounded-lg px-0 text-gray-600"
    >
      <span className="group-hover/more:hidden">+{count}</span>
      <SquaresFourIcon aria-hidden size={18} className="hidden group-hover/more:block" />
    </Button>
  );
}
