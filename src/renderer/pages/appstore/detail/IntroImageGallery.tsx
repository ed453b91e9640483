/*
 * Shows an application's introduction pictures in a strip that scrolls sideways and opens any of
 * them in a large preview. The pictures are sorted once per render, and the strip and the preview
 * share that list, so an index from a clicked card means the same picture in both. Scrolling the
 * strip measures again which sides have hidden content, and that decides which scroll buttons
 * exist.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { sortBy } from "es-toolkit";
import { useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { itemStepOf } from "../../../ui-kit/navigation/ScrollStrip.tsx";
import { useHiddenSides } from "../../../ui-kit/useHiddenSides.ts";
import type { ApplicationIntroImage } from "../service/applicationRecords.ts";
import { ImagePreviewDialog } from "./ImagePreviewDialog.tsx";

export function IntroImageGallery({ appName, images }: { appName: string; images: readonly ApplicationIntroImage[] }) {
  const { t } = useTranslation("appstore");
  const strip = useRef<HTMLDivElement>(null);
  // Null means that the preview is closed. The first picture has index 0, so this must be compared
  // with null and not tested for truth.
  const [previewedIndex, preview] = useState<number | null>(null);
  const hidden = useHiddenSides(strip, images);
  // A picture without a `sortOrder` counts as 0, and equal ones keep the order they came in.
  // Orders 2, none and 1 are shown as none, 1, 2.
  const urls = sortBy(images, [({ sortOrder }) => sortOrder ?? 0]).map(({ url }) => url);

  function scroll(direction: 1 | -1) {
    // Moves by one item step; a negative `left` goes back towards the start.
    strip.current?.scrollBy({ left: direction * itemStepOf(strip.current) });
  }

  return (
    <div className="group relative mb-6">
      <div
        ref={strip}
        onScroll={hidden.measure}
        className="flex snap-x gap-4 overflow-x-auto [scrollbar-width:none] motion-safe:scroll-smooth"
      >
        {urls.map((url, index) => (
          <ImageCard key={url} url={url} alt={appName} label={t("previewImage")} onOpen={() => preview(index)} />
        ))}
      </div>
      {hidden.left && <ScrollButton side="left" onClick={() => scroll(-1)} />}
      {hidden.right && <ScrollButton side="right" onClick={() => scroll(1)} />}
      {previewedIndex !== null && (
        <ImagePreviewDialog
          urls={urls}
          alt={appName}
          index={previewedIndex}
          onChange={preview}
          onClose={() => preview(null)}
        />
      )}
    </div>
  );
}

interface ImageCardProps {
  url: string;
  alt: string;
  /**
   * Names the button for assistive technology; `alt` describes the picture inside it.
   */
  label: string;
  onOpen(): void;
}

function ImageCard({ url, alt, label, onOpen }: ImageCardProps) {
  // A picture has no width before it loads, so until then the card has a fixed width and pulses.
  // Afterwards the picture's own width applies.
  const [isSettled, setSettled] = useState(false);
  // Used for loading and for failing alike, so a broken picture does not leave the card pulsing
  // forever.
  const settle = () => setSettled(true);
  return (
    <button
      type="button"
      aria-label={label}
      onClick={onOpen}
      className={cn(
        "focus-ring h-72 shrink-0 cursor-zoom-in snap-start overflow-hidden rounded-lg border border-border focus-visible:-outline-offset-3!",
        !isSettled && "w-112 animate-pulse bg-gray-100",
      )}
    >
      <img
        src={url}
        alt={alt}
        draggable={false}
        onLoad={settle}
        onError={settle}
        className={cn("h-full transition-opacity duration-200", !isSettled && "opacity-0")}
      />
    </button>
  );
}

/**
 * Keeps label, icon and position together for each side; the keys are also the allowed values of
 * `side`.
 */
const SIDES = {
  left: { labelKey: "previousImage", Caret: CaretLeftIcon, place: "left-3" },
  right: { labelKey: "nextImage", Caret: CaretRightIcon, place: "right-3" },
} as const;

/** For the mouse. The keyboard goes from picture to picture. */
function ScrollButton({ side, onClick }: { side: keyof typeof SIDES; onClick(): void }) {
  const { t } = useTranslation("appstore");
  const { labelKey, Caret, place } = SIDES[side];
  // Invisible until the pointer is over the gallery, whose wrapper carries the `group` class that
  // `group-hover` refers to.
  return (
    <button
      type="button"
      aria-label={t(labelKey)}
      tabIndex={-1}
      onClick={onClick}
      className={cn(
        "absolute inset-y-0 my-auto grid size-9 place-items-center rounded-full bg-background opacity-0 shadow-md hover:bg-gray-50 group-hover:opacity-100",
        place,
      )}
    >
      <Caret size={16} weight="bold" />
    </button>
  );
}
