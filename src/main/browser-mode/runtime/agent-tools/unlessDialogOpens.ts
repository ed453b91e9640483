import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { Act } from "../devtools/pages/handling/inputEvents.ts";
import type { DialogWatch, PageDialog, PageDialogs } from "../devtools/pages/handling/PageDialogs.ts";
import { BrowserToolError } from "./BrowserToolError.ts";

const MAX_TOLD_LENGTH = 1000;
/** These leave nothing to decide once the agent knows them: one only tells something, the other then keeps the page. */
const WAYS_ON: Record<string, string> = {
  alert: "Your next call here closes it",
  beforeunload: "The page stays when you go on here: save what it holds first, or open the other address in a new tab",
};

interface Work {
  /** Only an act can have led to a dialog; any other work comes before one, or only looks. */
  act?: Act;
  /** The agent may not hear of its failure. */
  isQuiet?: boolean;
}

/** Ends with the text of a dialog that is open or opens meanwhile. An answer is left to the person. */
export async function unlessDialogOpens<Result>(
  watch: DialogWatch,
  work: () => Result,
  { act, isQuiet = false }: Work = {},
): Promise<Awaited<Result>> {
  const failure = (dialog: PageDialog, cause?: Act) => {
    dialog.isTold ||= !isQuiet;
    return cause ? failureOf(dialog, cause) : failureBefore(dialog);
  };
  if (watch.open) throw failure(watch.open);
  let stopListening = () => {};
  const opened = new Promise<never>((_resolve, reject) => {
    stopListening = watch.openings.add((dialog) => {
      if (act) act.isHeldUp = true;
      reject(failure(dialog, act));
    });
  });
  try {
    return await Promise.race([opened, work()]);
  } finally {
    stopListening();
  }
}

export const needsAnswer = ({ type }: PageDialog) => !Object.hasOwn(WAYS_ON, type);

/** Of a page that doesn't answer, the reason, if it is open in another tab. */
export async function tellHoldUp(error: unknown, dialogs: PageDialogs, pageId = ""): Promise<never> {
  const isSilent = browserModeErrorCode(error) === "CDP_COMMAND_TIMEOUT";
  const beside = isSilent ? await dialogs.openBeside(pageId).catch(() => undefined) : undefined;
  if (!beside) throw error;
  const reason = `This tab waits for another, ${JSON.stringify(beside.title)}, in which ${describe(beside.dialog)} is open`;
  const way = "The user can answer that; closing that tab may cancel it, and a new tab isn't held up";
  throw new BrowserToolError("TOOL_RUNTIME_ERROR", `${errorMessage(error)}. ${reason}. ${way}`);
}

function failureBefore(dialog: PageDialog): BrowserToolError {
  // The address may have been opened before, so "nothing was done" would be wrong.
  return new BrowserToolError(
    "TOOL_RUNTIME_ERROR",
    `nothing can be done here: ${describe(dialog)} is open. ${wayOn(dialog)}`,
  );
}

function failureOf(dialog: PageDialog, { isDone }: Act): BrowserToolError {
  if (dialog.type === "file")
    return new BrowserToolError("FILE_NEEDED", "this takes a file, which only the user can choose");
  const opened = `the page opened ${describe(dialog)}`;
  // Tried again, it would happen twice.
  const advice = isDone
    ? "What led to it has been done, so don't repeat it"
    : "It may have come before this was done, so look before you repeat it";
  const done = dialog.type === "beforeunload" ? "" : `. ${advice}`;
  return new BrowserToolError("TOOL_RUNTIME_ERROR", `${opened}${done}. ${wayOn(dialog)}`);
}

function wayOn({ type }: PageDialog): string {
  const end = type === "print" ? "leaves it open" : "cancels it";
  return WAYS_ON[type] ?? `It waits for the user's answer; opening another address ${end}`;
}

function describe({ type, message }: PageDialog): string {
  if (type === "print") return "the print preview";
  // The browser words this one itself, and doesn't pass the words on.
  const text = type === "beforeunload" ? "Leave site? Changes you made may not be saved." : message;
  return `a dialog (${type}): ${JSON.stringify(text.slice(0, MAX_TOLD_LENGTH))}`;
}
