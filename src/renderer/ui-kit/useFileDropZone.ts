import { type DragEvent, useCallback, useEffect, useRef, useState } from "react";

export interface FileDropZoneOptions {
  enabled: boolean;
  onFiles(files: File[]): void;
}

/** Makes the element that gets `dropProps` a target for files from the system. Of nested zones the innermost takes a drop. */
export function useFileDropZone({ enabled, onFiles }: FileDropZoneOptions) {
  const [isDragging, setDragging] = useState(false);
  /** The next element is entered before the last is left, so a leave alone doesn't mean that the drag has gone. */
  const entered = useRef<EventTarget[]>([]);

  const reset = useCallback(() => {
    entered.current = [];
    setDragging(false);
  }, []);

  useEffect(() => {
    if (!enabled) return;
    window.addEventListener("drop", reset, { capture: true });
    window.addEventListener("dragend", reset, { capture: true });
    window.addEventListener("blur", reset);
    return () => {
      window.removeEventListener("drop", reset, { capture: true });
      window.removeEventListener("dragend", reset, { capture: true });
      window.removeEventListener("blur", reset);
      reset();
    };
  }, [enabled, reset]);

  // React also brings the events of popups that are drawn elsewhere in the document.
  const forFiles = (handler: (event: DragEvent) => void) => (event: DragEvent) => {
    if (enabled && isInZone(event, event.target) && event.dataTransfer.types.includes("Files")) handler(event);
  };

  const dropProps = {
    "data-file-drop-zone": enabled ? "" : undefined,
    onDragEnter: forFiles((event) => {
      event.preventDefault();
      entered.current.push(event.target);
      setDragging(true);
    }),
    onDragOver: forFiles((event) => event.preventDefault()),
    onDragLeave: forFiles((event) => {
      const index = entered.current.indexOf(event.target);
      if (index >= 0) entered.current.splice(index, 1);
      const hasLeft = event.relatedTarget ? !isInZone(event, event.relatedTarget) : entered.current.length === 0;
      if (hasLeft) reset();
    }),
    onDropCapture: forFiles((event) => {
      const element = event.target instanceof Element ? event.target : (event.target as Node).parentElement;
      if (element?.closest("[data-file-drop-zone]") !== event.currentTarget) return;
      event.preventDefault();
      event.stopPropagation();
      onFiles([...event.dataTransfer.files]);
    }),
  };

  return { isDragging: enabled && isDragging, dropProps };
}

function isInZone({ currentTarget }: DragEvent, target: EventTarget): boolean {
  return target instanceof Node && currentTarget.contains(target);
}
