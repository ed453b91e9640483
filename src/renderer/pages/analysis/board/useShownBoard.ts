import { useEffect, useRef } from "react";
import { registerBoardFrame, toCanonicalBoardUrl } from "../../../shell/admin-relays/boardFrames.ts";
import type { ShownBoard } from "../../../shell/admin-relays/captureBoardCard.ts";
import { webAdminOrigin } from "../../../shell/web-admin/webAdminHandoff.ts";

interface FramedBoard {
  nodeId: string;
  link: string;
  frame: HTMLIFrameElement | null;
  iframeUrl: string | null;
}

/** Ties the frame to its node, so that its board can hand over cards. Returns what a card is asked of, while it shows. */
export function useShownBoard({ nodeId, link, frame, iframeUrl }: FramedBoard) {
  const shown = useRef<ShownBoard>(undefined);
  useEffect(() => {
    if (!frame || !iframeUrl) return;
    const boardUrl = toCanonicalBoardUrl(link, webAdminOrigin()) ?? "";
    const leaving = new AbortController();
    const { signal } = leaving;
    shown.current = { frame, iframeUrl, boardUrl, signal, isCurrent: () => !signal.aborted };
    const unregister = boardUrl ? registerBoardFrame(frame, { boardUrl, nodeId, fixed: true }) : () => {};
    return () => {
      shown.current = undefined;
      leaving.abort();
      unregister();
    };
  }, [nodeId, link, frame, iframeUrl]);
  return shown;
}
