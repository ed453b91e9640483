import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import { joinDrafts } from "../composer/drafts/joinDrafts.ts";

/**
 * It goes out like a typed message, with the model check. What stands in the composer steps aside meanwhile. When the
 * message is held back, it waits there, in front of the rest.
 */
export function sendSuggestion(composer: ChatComposerHandle | null, text: string): void {
  if (!composer || !text.trim()) return;
  const written = composer.getPayload();
  const suggestion = { text, data: {} };
  let isSent = false;
  try {
    composer.restorePayload(suggestion);
    isSent = composer.submit();
  } finally {
    composer.restorePayload(isSent ? written : joinDrafts([suggestion, written]));
  }
}
