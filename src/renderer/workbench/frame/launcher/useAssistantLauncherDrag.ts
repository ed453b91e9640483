/*
 * Keeps the launcher's offset from the frame's top right corner and moves it with the pointer. A
 * press starts a `Drag`, moves go through `moveTo`, which clamps them to the dock's bounds, and
 * `dock` ends the drag at the right edge. The click that follows a real drag is stopped before it
 * reaches the button's `onClick`.
 */
import { clamp } from "es-toolkit";
import {
  type CSSProperties,
  type MouseEvent,
  type PointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react";
import { computeLauncherDockBounds } from "./computeLauncherDockBounds.ts";

export interface LauncherDock {
  containerRef: RefObject<HTMLElement | null>;
  visible: boolean;
  topInset: number;
}

interface Drag {
  pointerId: number;
  pointer: { x: number; y: number };
  /**
   * There is no start for x: outside a drag the offset's x is 0.
   */
  startY: number;
}

/**
 * In pixels, as a straight distance. A press that strays 6 px is still a click.
 */
const DRAG_THRESHOLD = 6;
const INITIAL_OFFSET_Y = 50;

/** Properties for the launcher's button: it follows the pointer, and goes back to the edge at its new height. */
export function useAssistantLauncherDrag({ containerRef, visible, topInset }: LauncherDock) {
  const [offset, setOffset] = useState({ x: 0, y: topInset + INITIAL_OFFSET_Y });
  const [drag, setDrag] = useState<Drag | null>(null);
  // A ref, because the click handler needs the value after the drag has been cleared, and a change
  // needs no render.
  const hasMoved = useRef(false);

  // The bounds are measured anew for each move. In a frame of 1000 by 800 px with an inset of 36,
  // x stays within -102 and 0, and y within 44 and 752.
  const moveTo = useCallback(
    (place: (y: number) => { x: number; y: number }) => {
      if (!containerRef.current) return;
      const { minX, minY, maxY } = computeLauncherDockBounds(containerRef.current.getBoundingClientRect(), topInset);
      // Reads the height from the updater, so `moveTo` and `dock` don't change with the offset and
      // the effect below isn't run again by each move.
      setOffset((now) => {
        const { x, y } = place(now.y);
        return { x: clamp(x, minX, 0), y: clamp(y, minY, maxY) };
      });
    },
    [containerRef, topInset],
  );
  const dock = useCallback(() => {
    setDrag(null);
    // The same height is clamped again, which pulls the launcher up when the window has become
    // lower.
    moveTo((y) => ({ x: 0, y }));
  }, [moveTo]);

  useEffect(() => {
    if (!visible) return;
    dock();
    // The frame fills the window.
    const listening = new AbortController();
    for (const event of ["resize", "blur"]) window.addEventListener(event, dock, { signal: listening.signal });
    return () => listening.abort();
  }, [visible, dock]);

  return {
    "data-dragging": drag ? true : undefined,
    style: { "--assistant-launcher-x": `${offset.x}px`, "--assistant-launcher-y": `${offset.y}px` } as CSSProperties,
    onPointerDown({ button, isPrimary, pointerId, clientX, clientY, currentTarget }: PointerEvent) {
      if (button !== 0 || !isPrimary || drag) return;
      // The moves keep coming here when the pointer leaves the button.
      currentTarget.setPointerCapture(pointerId);
      hasMoved.current = false;
      setDrag({ pointerId, pointer: { x: clientX, y: clientY }, startY: offset.y });
    },
    onPointerMove({ pointerId, buttons, clientX, clientY }: PointerEvent) {
      if (drag?.pointerId !== pointerId) return;
      // The main button is up although no release was seen here, so the drag ends.
      if (!(buttons & 1)) return dock();
      const [x, y] = [clientX - drag.pointer.x, clientY - drag.pointer.y];
      // Once past the threshold it stays a drag, even if the pointer returns to its start.
      hasMoved.current ||= Math.hypot(x, y) > DRAG_THRESHOLD;
      if (hasMoved.current) moveTo(() => ({ x, y: drag.startY + y }));
    },
    onPointerUp: dock,
    onLostPointerCapture: dock,
    onClickCapture(event: MouseEvent) {
      // A click by keyboard has a `detail` of 0. It must pass, because `hasMoved` stays true after
      // a drag until the next press.
      const isByKeyboard = event.detail === 0;
      if (hasMoved.current && !isByKeyboard) event.stopPropagation();
    },
  };
}
