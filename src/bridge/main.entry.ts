import type { BridgeScript } from "@korvane/shell/bridge";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";

/** The API objects aren't built yet. A page without them has no drafts, and says so, so that a quit needn't wait. */
const bridge: BridgeScript = (shell) => {
  shell.listen(IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE, ({ requestId }) => {
    shell.send(IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE_RESULT, { requestId, ok: true });
  });
};

export default bridge;
