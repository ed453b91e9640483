/*
 * Draws a scenario as a card with a cover, a title and a description. On a ready one, hovering or
 * moving the focus inside hides the description and shows a button in its place, which calls
 * onTry. One that isn't ready has a badge instead and can't be started from here. The cover is the
 * scenario's own image, with a bundled drawing to fall back on.
 */
import { useId } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { ImageWithFallback } from "../../../ui-kit/display/ImageWithFallback.tsx";
import type { Scenario } from "../templates/catalogRecords.ts";

/**
 * Maps each path to the drawing's URL, not its contents, and is filled at once rather than by
 * promises. The keys are paths as written here, so drawingOf has to build them in exactly this
 * form.
 */
const DRAWINGS = import.meta.glob<string>("./covers/*.svg", { eager: true, query: "?url", import: "default" });
const TONES = { warm: "bg-tag-orange", cool: "bg-primary-tint", neutral: "bg-gray-150" };

export function ScenarioCard({ scenario, onTry }: { scenario: Scenario; onTry(): void }) {
  const { title, description, cover } = scenario;
  const titleId = useId();
  const isReady = scenario.availability === "ready";
  // Shared by the image and its fallback, so that both fill the cover alike. The zoom needs the
  // group class, which the card has only when it is ready.
  const picture = cn(
    "size-full object-cover",
    isReady && "transition-transform duration-200 group-hover:scale-103 motion-reduce:transition-none",
  );

  // The button is transparent rather than absent while the card is at rest, so the Tab key can
  // reach it, and the focus then makes it visible.
  return (
    <article
      aria-label={title}
      className={cn(
        "relative h-66 w-full max-w-70 overflow-hidden rounded-lg border border-border bg-card",
        isReady && "group transition-shadow hover:border-transparent hover:shadow-md",
      )}
    >
      <div className={cn("h-39.5 overflow-hidden", TONES[cover.tone])}>
        <ImageWithFallback
          src={cover.imageUrl}
          alt={cover.alt}
          loading="lazy"
          className={picture}
          fallback={<img src={drawingOf(scenario)} alt="" draggable={false} className={picture} />}
        />
      </div>
      {!isReady && <Badge className="absolute top-2.5 right-2.5 bg-background">即将支持</Badge>}
      <div className="relative mx-4 mt-4">
        <h2 id={titleId} className="truncate font-semibold text-sm">
          {title}
        </h2>
        <p className="mt-1.5 line-clamp-2 text-muted-foreground text-sm group-focus-within:opacity-0 group-hover:opacity-0">
          {description}
        </p>
        {isReady && (
          <Button
            aria-describedby={titleId}
            className="absolute inset-x-0 top-7 opacity-0 focus:opacity-100 group-hover:opacity-100"
            onClick={onTry}
          >
            立即尝试
          </Button>
        )}
      </div>
    </article>
  );
}

/**
 * Goes by category and tone, with a motif of its own for videos: a visual scenario with 视频 in its
 * title and a warm tone looks for ./covers/video-warm.svg. A pair without a drawing gets the
 * neutral social one.
 */
function drawingOf({ categoryId, title, cover }: Scenario): string | undefined {
  const motif = categoryId === "visual" && title.includes("视频") ? "video" : categoryId;
  return DRAWINGS[`./covers/${motif}-${cover.tone}.svg`] ?? DRAWINGS["./covers/social-neutral.svg"];
}
