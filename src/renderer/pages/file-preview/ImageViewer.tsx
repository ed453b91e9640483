/*
 * Shows one picture, fitted to its area, with zoom, rotation and a context menu. Toolbar buttons
 * and the wheel change the same zoom state through two clamped step functions, and a CSS transform
 * applies zoom and rotation without touching the file. The picture stays invisible until it has
 * loaded, and a load error replaces the whole viewer with a failure panel.
 */
import { loadable } from "@korvane/shell/page";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { ArrowCounterClockwiseIcon } from "@phosphor-icons/react/ArrowCounterClockwise";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { round } from "es-toolkit";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { useOwnAddress } from "../../files/useOwnAddress.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { Dropdown } from "../../ui-kit/overlays/Dropdown.tsx";
import { FilePreviewFailure } from "./FilePreviewFailure.tsx";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import type { ViewerProps } from "./ViewerProps.ts";

/**
 * Limits of the scale factor. They also decide when the zoom buttons are disabled.
 */
const SMALLEST = 0.25;
const LARGEST = 5;
const STEP = 0.25;

/**
 * Clamped after the step: 4.75 becomes 5, and 5 stays 5 because 5.25 is cut back to LARGEST.
 */
const larger = (zoom: number) => Math.min(round(zoom + STEP, 2), LARGEST);
/**
 * The same at the lower end: 0.5 becomes 0.25, and 0.25 stays, because a step to 0 would make the
 * picture vanish.
 */
const smaller = (zoom: number) => Math.max(round(zoom - STEP, 2), SMALLEST);

export function ImageViewer({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  const areaRef = useRef<HTMLDivElement>(null);
  // A factor of the fitted size, not of the picture's own pixels: at 1 a large picture is already
  // shrunk to its area, and the toolbar reads 100%.
  const [zoom, setZoom] = useState(1);
  // Degrees, deliberately not wrapped at 360. Four right turns give 360, so the transition keeps
  // turning the same way; going from 270 to 0 would spin the picture back.
  const [rotation, setRotation] = useState(0);
  const [isLoaded, setLoaded] = useState(false);
  const [isBroken, setBroken] = useState(false);
  // Undefined while the menu is closed.
  const [menuAt, setMenuAt] = useState<{ x: number; y: number }>();
  const url = useOwnAddress(loadable(stat.previewUrl));

  // Runs once after mounting, when the section is in place because isBroken starts as false. The
  // updater functions work on the latest zoom, so the listener need not be added again when it
  // changes.
  useEffect(() => {
    const area = areaRef.current;
    if (!area) return;
    function zoomWithWheel(event: WheelEvent): void {
      // A plain wheel turn is left alone. Pinching on a trackpad reaches Chromium pages as a wheel
      // event with ctrlKey set, so it zooms as well.
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // Each event moves one step, however large its delta is. A negative deltaY means scrolling
      // up.
      setZoom(event.deltaY < 0 ? larger : smaller);
    }
    // React's own wheel listeners can't keep the browser from zooming the window.
    area.addEventListener("wheel", zoomWithWheel, { passive: false });
    return () => area.removeEventListener("wheel", zoomWithWheel);
  }, []);

  // Has to stay below the hooks, since React needs the same hooks to run in each render.
  if (isBroken) return <FilePreviewFailure path={stat.resolvedPath} reason="damaged" />;

  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    setMenuAt({ x: event.clientX, y: event.clientY });
  }

  return (
    <div className="flex h-full flex-col">
      <section
        ref={areaRef}
        aria-label={stat.fileName}
        // The keyboard's menu key opens the menu where the focus is.
        // biome-ignore lint/a11y/noNoninteractiveTabindex: see above
        tabIndex={0}
        className="focus-ring -outline-offset-2! flex min-h-0 flex-1 items-center justify-center overflow-hidden bg-muted p-6"
        onContextMenu={openMenu}
      >
        <img
          src={url}
          alt={stat.fileName}
          draggable={false}
          onLoad={() => setLoaded(true)}
          onError={() => setBroken(true)}
          className={cn(
            "max-h-full max-w-full select-none object-contain transition-transform duration-150 ease-out",
            // Drawn as it arrives, a large picture is decoded from its start again and again, and stops the window.
            !isLoaded && "invisible",
          )}
          style={{ transform: `scale(${zoom}) rotate(${rotation}deg)` }}
        />
      </section>
      <div role="toolbar" className="flex h-11 shrink-0 items-center justify-center gap-1 border-border border-t">
        <IconButton label={t("zoomOut")} disabled={zoom <= SMALLEST} onClick={() => setZoom(smaller)}>
          <MinusIcon size={16} />
        </IconButton>
        <Button variant="ghost" size="sm" title={t("resetZoom")} className="w-16" onClick={() => setZoom(1)}>
          {Math.round(zoom * 100)}%
        </Button>
        <IconButton label={t("zoomIn")} disabled={zoom >= LARGEST} onClick={() => setZoom(larger)}>
          <PlusIcon size={16} />
        </IconButton>
        <span className="mx-2 h-4 w-px bg-border" />
        <IconButton label={t("rotateLeft")} onClick={() => setRotation((last) => last - 90)}>
          <ArrowCounterClockwiseIcon size={16} />
        </IconButton>
        <IconButton label={t("rotateRight")} onClick={() => setRotation((last) => last + 90)}>
          <ArrowClockwiseIcon size={16} />
        </IconButton>
      </div>
      {menuAt && <ImageContextMenu path={stat.resolvedPath} at={menuAt} onClose={() => setMenuAt(undefined)} />}
    </div>
  );
}

interface ImageContextMenuProps {
  path: string;
  /** Where the pointer was, in the window. */
  at: { x: number; y: number };
  onClose(): void;
}

/**
 * Mounted only while it is open, which is why the root is open from the start and any change of
 * that state means closing.
 */
function ImageContextMenu({ path, at, onClose }: ImageContextMenuProps) {
  const { t } = useTranslation("common");
  const { copyImage, saveAs } = useFilePreviewActions(path);
  // fromRect gets x and y only, so width and height are 0 and the popup is anchored to the point
  // of the click.
  return (
    <Dropdown.Root open onOpenChange={onClose}>
      <Dropdown.Popup placement="bottom-start" anchor={{ getBoundingClientRect: () => DOMRect.fromRect(at) }}>
        <Dropdown.Item onClick={copyImage}>{t("filePreviewCopy")}</Dropdown.Item>
        <Dropdown.Item onClick={saveAs}>{t("filePreviewSaveAs")}</Dropdown.Item>
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
