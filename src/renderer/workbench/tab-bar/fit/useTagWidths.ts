import { clamp, memoize } from "es-toolkit";
import { type RefObject, useEffect, useState } from "react";
import { AI_TAG_LABEL } from "../groupTagLabel.ts";

const AI_TAG_WIDTH = 32;
const MIN_TAG_WIDTH = 56;
const MAX_TAG_WIDTH = 128;
const TAG_PADDING = 20;

/** Gives the width of a tag by its label. Each is measured once, and once more when the strip's font has loaded. */
export function useTagWidths(strip: RefObject<HTMLElement | null>): (label: string) => number {
  const [widthOf, setWidthOf] = useState(() => measurerFor("500 12px sans-serif"));
  useEffect(() => {
    const readFont = () => {
      if (!strip.current) return;
      // The shorthand `font` reads as empty beside our tabular figures.
      const { fontWeight, fontSize, fontFamily } = getComputedStyle(strip.current);
      setWidthOf(() => measurerFor(`${fontWeight} ${fontSize} ${fontFamily}`));
    };
    readFont();
    void document.fonts?.ready.then(readFont);
  }, [strip]);
  return widthOf;
}

function measurerFor(font: string): (label: string) => number {
  return memoize((label: string) => measureGroupTagWidth(label, font));
}

function measureGroupTagWidth(label: string, font: string): number {
  if (label === AI_TAG_LABEL) return AI_TAG_WIDTH;
  const canvas = globalThis.OffscreenCanvas && new OffscreenCanvas(1, 1).getContext("2d");
  if (!canvas) return MIN_TAG_WIDTH;
  canvas.font = font;
  return clamp(Math.ceil(canvas.measureText(label).width) + TAG_PADDING, MIN_TAG_WIDTH, MAX_TAG_WIDTH);
}
