import { useEffect, useMemo, useRef, useState } from "react";
import { useChatTransport, useRevealLocalFile } from "../../runtime/ChatProvider.tsx";
import { useSessionContextStrip } from "../../runtime/queries/sessionQueries.ts";
import { ContextFilesPopover, toContextFileItems } from "./ContextFilesPopover.tsx";

interface ContextFilesProps {
  sessionId: string | null;
  /** While the panel is hidden, nothing opens by itself. */
  isActive: boolean;
  /** The agent waits for an answer, and the list would cover what it asks. Only the user opens it then. */
  isAsked: boolean;
  onOpenFile(path: string): void;
}

/** The files button of a session that has files. It opens by itself for a file that the agent has just made. */
export function ContextFiles({ sessionId, isActive, isAsked, onOpenFile }: ContextFilesProps) {
  const revealLocalFile = useRevealLocalFile();
  const { data: strip = null, isFetchedAfterMount } = useSessionContextStrip(useChatTransport(), sessionId);
  const files = useMemo(() => toContextFileItems(strip), [strip]);
  const [open, setOpen] = useState(false);
  if (open && !isActive) setOpen(false);

  const knownOutputIds = useRef<ReadonlySet<string>>(null);
  useEffect(() => {
    // What the cache held may lack files that were made while the user was elsewhere.
    if (!strip || !isFetchedAfterMount) return;
    const known = knownOutputIds.current;
    const outputIds = strip.artifacts.map(({ artifactId }) => artifactId);
    if (isAsked) setOpen(false);
    else if (known && outputIds.some((id) => !known.has(id))) setOpen(true);
    knownOutputIds.current = new Set([...(known ?? []), ...outputIds]);
  }, [strip, isFetchedAfterMount, isAsked]);

  if (files.length === 0) return null;
  return (
    <ContextFilesPopover
      files={files}
      open={open}
      onOpenChange={setOpen}
      onOpenFile={({ filePath }) => filePath && onOpenFile(filePath)}
      onRevealFile={revealLocalFile}
    />
  );
}
