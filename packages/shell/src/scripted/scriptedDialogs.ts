import type { Dialogs } from "../api/dialogs.ts";
import type { DesktopScript, DialogKind } from "./DesktopScript.ts";

type MessageReply = number | { button: number; checked?: boolean };

/** Dialogs that are recorded and answered from the script. In memory, a promise as the reply keeps one open. */
export function scriptedDialogs(script: DesktopScript): Dialogs {
  function ask<Reply>(dialog: DialogKind, options: { title?: string }): Reply {
    // Taken first: a test that sees the recording may queue the next answer at once.
    const answer = script.takeAnswer(dialog);
    script.record({ kind: "dialog", data: { dialog, ...options } });
    if (answer) return answer.reply as Reply;
    const error = new Error(`The test queued no answer for the ${dialog} dialog "${options.title ?? ""}".`);
    throw Object.assign(error, { code: "DIALOG_NOT_ANSWERED" });
  }

  return {
    message: async (box) => toChoice(await ask<MessageReply>("message", box)),
    messageSync: (box) => toChoice(ask("message", box)).button,
    open: async (_parent, options) => ask("open", options),
    save: async (_parent, options) => ask("save", options),
  };
}

function toChoice(reply: MessageReply): { button: number; checked: boolean } {
  return typeof reply === "number" ? { button: reply, checked: false } : { checked: false, ...reply };
}
