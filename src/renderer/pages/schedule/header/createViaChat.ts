import { openChat } from "../../../chat/openers/openChat.ts";

/** The agent asks for what the wish leaves open, and makes the task. */
export function createViaChat(wish: string): void {
  openChat({
    newSession: true,
    dispatch: "send",
    content: [{ type: "skill", skillId: "create-cron" }, ...(wish ? [{ type: "text", value: wish } as const] : [])],
  });
}
