import { openRecord, z } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import type { CdpConnection } from "../../connection/CdpConnection.ts";

const Viewport = openRecord({
  pageX: z.number(),
  pageY: z.number(),
  clientWidth: z.number(),
  clientHeight: z.number(),
  zoom: z.number().optional(),
});
const PageMetrics = openRecord({
  cssVisualViewport: Viewport,
  cssContentSize: openRecord({ width: z.number(), height: z.number() }),
});

/** For a picture with one pixel for each of the page's own, on screens and at zooms that show a pixel as several. */
export async function pictureClip(
  connection: CdpConnection,
  sessionId: string,
  { pixelRatio, fullPage }: { pixelRatio: unknown; fullPage: boolean },
) {
  if (typeof pixelRatio !== "number" || pixelRatio === 1) return undefined;
  const metrics = PageMetrics.parse(await connection.send("Page.getLayoutMetrics", {}, sessionId));
  const { cssContentSize: page, cssVisualViewport: view } = metrics;
  const area = fullPage
    ? { x: 0, y: 0, width: page.width, height: page.height }
    : { x: view.pageX, y: view.pageY, width: view.clientWidth, height: view.clientHeight };
  // The browser wants them as the person has zoomed them.
  const { zoom = 1 } = view;
  return { ...mapValues(area, (length) => length * zoom), scale: 1 / pixelRatio };
}
