import type { BiDashboardReference } from "@korvane/protocol";
import { openBiCardInCurrentChat } from "../../../chat/openers/openBiCardInCurrentChat.ts";
import { openChat } from "../../../chat/openers/openChat.ts";
import { translate } from "../../../i18n/i18n.ts";
import { BoardCardError, captureBoardCard, type ShownBoard } from "../../../shell/admin-relays/captureBoardCard.ts";
import type { ChatContentItem } from "../../../shell/slots/ChatSlots.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { captureBiChatTarget } from "../../../workbench/assistant/biChatTarget.ts";
import { shownSessionId, useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { writeIn } from "../../../workbench/assistant/writeIn.ts";

interface NamedNode {
  nodeId: string;
  name: string;
}

const FAILURE_TEXTS = {
  not_ready: "analysis:cardNotReady",
  invalid_card: "analysis:cardInvalid",
  stale_board: "analysis:cardStaleBoard",
  timeout: "analysis:cardTimeout",
  unavailable: "analysis:cardUnavailable",
} as const;

/** Asks the agent, in the composer, for a board under this node. Sending it stays the user's act. */
export function askForBoard({ nodeId, name }: NamedNode): void {
  openChatAbout({ nodeId, name }, [
    { type: "skill", skillId: "bi-dashboard" },
    { type: "text", value: translate("analysis:createAssetPrompt", { name }), isOurs: true },
  ]);
}

/**
 * Puts the board into the composer with the figures and filters on screen, or as a mere reference if it is too old to tell
 * them. True when it is there; else the user has been told why, unless the board has left the screen.
 */
export async function addBoardToChat({ nodeId, name }: NamedNode, shown: ShownBoard): Promise<boolean> {
  const target = captureBiChatTarget();
  writeIn("chat");
  try {
    const { card, isCurrent } = await captureBoardCard(shown);
    const reference = { ...card, title: name, ...locatorOf(nodeId) };
    const isAdded = await openBiCardInCurrentChat(reference, isCurrent, target);
    if (!isAdded) toast.error(translate("analysis:cardHandoffFailed"));
    return isAdded;
  } catch (error) {
    if (!shown.isCurrent()) return false;
    const code = error instanceof BoardCardError ? error.code : "unavailable";
    if (code === "unsupported") {
      openChatAbout({ nodeId, name });
      return true;
    }
    toast.error(translate(FAILURE_TEXTS[code]));
    return false;
  }
}

function openChatAbout({ nodeId, name }: NamedNode, content?: ChatContentItem[]): void {
  const biDashboard: BiDashboardReference = {
    placeholderId: crypto.randomUUID(),
    title: name,
    ...locatorOf(nodeId),
  };
  const newSession = shownSessionId(useAssistantPanelStore.getState()) === null;
  openChat({ newSession, content, biDashboard, dispatch: "focus" });
}

/** The agent finds the board by its node, whatever its address. */
const locatorOf = (nodeId: string) => ({ locatorType: "nodeId", locator: nodeId }) as const;
