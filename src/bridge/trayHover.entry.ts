/*
 * Exposes `trayHover` to its page: three one-way signals to the main process and a subscription to
 * updates, whose returned function ends it.
 */
import type { BridgeShell } from "@korvane/shell/bridge";
import { TrayHoverChannels, type TrayHoverUpdate } from "#shared/trayHover.ts";

export interface TrayHoverApi {
  ready(): void;
  open(index: number, revision: number): void;
  close(): void;
  onUpdate(listener: (update: TrayHoverUpdate) => void): () => void;
}

export default function startTrayHoverBridge(shell: BridgeShell): void {
  shell.expose("trayHover", {
    ready: () => shell.send(TrayHoverChannels.ready),
    open: (index, revision) => shell.send(TrayHoverChannels.open, index, revision),
    close: () => shell.send(TrayHoverChannels.close),
    // Passes on the update alone, so nothing else that the shell gives a listener reaches the
    // page.
    onUpdate: (listener) => shell.listen(TrayHoverChannels.update, (update) => listener(update)),
  } satisfies TrayHoverApi);
}
