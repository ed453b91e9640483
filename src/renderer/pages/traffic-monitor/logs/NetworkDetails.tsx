/*
 * Shows one network request beside a log and lets the user set the pane's width by dragging its
 * edge or with the arrow keys. The chosen aspect and the width are state of the pane, not of the
 * entry, so both stay when another entry is selected. The handle only reports the width it wants,
 * and the pane clamps it to the limits.
 */
import { clamp } from "es-toolkit";
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import type { MainNetworkLogEntry } from "#shared/browser-mode/MainNetworkLogEntry.ts";
import { JsonTree } from "../JsonTree.tsx";
import { ChoiceButtons } from "./LogToolbar.tsx";

const ASPECTS = { headers: "headers", payload: "payload", response: "response", timing: "timing" };
type Aspect = keyof typeof ASPECTS;

const WIDTH = { min: 280, initial: 384, max: 720 };
/**
 * The handle is on the pane's left edge, so going left widens it: from 384, ArrowLeft gives 400
 * and ArrowRight 368. Other keys add 0.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: 16, ArrowRight: -16 };

export function NetworkDetails({ entry }: { entry: MainNetworkLogEntry | undefined }) {
  const [aspect, setAspect] = useState<Aspect>("headers");
  const [width, setWidth] = useState(WIDTH.initial);
  return (
    <>
      <WidthHandle width={width} onResize={(wanted) => setWidth(clamp(wanted, WIDTH.min, WIDTH.max))} />
      <aside className="shrink-0 overflow-y-auto p-4" style={{ width }}>
        {entry && (
          <>
            <h2 className="wrap-anywhere font-semibold">{`${entry.method} ${entry.path}`}</h2>
            <div className="my-3 flex flex-wrap gap-1">
              <ChoiceButtons labels={ASPECTS} chosen={aspect} onChoose={setAspect} />
            </div>
            <JsonTree value={aspectsOf(entry)[aspect]} />
          </>
        )}
      </aside>
    </>
  );
}

/**
 * Each aspect is an object made for the tree view, and the chosen aspect is the key that picks it.
 */
function aspectsOf(entry: MainNetworkLogEntry): Record<Aspect, object> {
  const { status, durationMs, size, error } = entry;
  return {
    headers: { request: entry.requestHeaders, response: entry.responseHeaders },
    payload: { query: entry.query, body: entry.requestBody },
    response: { response: entry.responseBody },
    timing: { status, durationMs, size, error },
  };
}

function WidthHandle({ width, onResize }: { width: number; onResize(width: number): void }) {
  // Where the pointer and the width were when the drag began. Nothing drawn depends on it, so it
  // is a ref and not state.
  const dragStart = useRef({ x: 0, width });

  function startDrag(event: PointerEvent) {
    event.preventDefault();
    // The capture keeps the moves coming when the pointer leaves the narrow handle. It is also the
    // sign that a drag is on: `drag` ignores moves without it.
    event.currentTarget.setPointerCapture(event.pointerId);
    dragStart.current = { x: event.clientX, width };
  }

  function drag({ currentTarget, pointerId, clientX }: PointerEvent) {
    // Pressed at x 900 with a width of 384 and moved to 850, this asks for 384 + 900 - 850 = 434.
    // Counting from the start keeps the edge with the pointer after it has gone past a limit and
    // come back.
    if (currentTarget.hasPointerCapture(pointerId)) onResize(dragStart.current.width + dragStart.current.x - clientX);
  }

  return (
    <hr
      aria-label="Resize network request details"
      aria-orientation="vertical"
      aria-valuemin={WIDTH.min}
      aria-valuemax={WIDTH.max}
      aria-valuenow={width}
      tabIndex={0}
      className="focus-ring h-full w-1.5 shrink-0 cursor-col-resize touch-none border-0 border-border border-l hover:bg-gray-100"
      onPointerDown={startDrag}
      onPointerMove={drag}
      onKeyDown={({ key }: KeyboardEvent) => onResize(width + (KEY_STEPS[key] ?? 0))}
    />
  );
}
