import type { DialogWatch, PageDialog } from "../devtools/pages/PageDialogs.ts";
import { BrowserToolError } from "./BrowserToolError.ts";

const MAX_TOLD_LENGTH = 1000;
const LEFT_TO_USER = "It waits for the user's answer; opening an address cancels it";

/** Ends with the text of a dialog that is open or opens meanwhile. The answer is left to the person. */
export async function unlessDialogOpens<Result>(watch: DialogWatch, work: () => Result): Promise<Awaited<Result>> {
  if (watch.open) {
    throw new BrowserToolError(
      "TOOL_RUNTIME_ERROR",
      `nothing was done: ${describe(watch.open)} is open. ${LEFT_TO_USER}`,
    );
  }
  let stopListening = () => {};
  const opened = new Promise<never>((_resolve, reject) => {
    stopListening = watch.openings.add((dialog) => reject(failureOf(dialog)));
  });
  try {
    return await Promise.race([work(), opened]);
  } finally {
    stopListening();
  }
}

function failureOf(dialog: PageDialog): BrowserToolError {
  if (dialog.type === "file")
    return new BrowserToolError("FILE_NEEDED", "this takes a file, which only the user can choose");
  // Tried again, it would happen twice.
  const opened = `the page opened ${describe(dialog)}. What led to it has been done, so don't repeat it`;
  return new BrowserToolError("TOOL_RUNTIME_ERROR", `${opened}. ${LEFT_TO_USER}`);
}

function describe({ type, message }: PageDialog): string {
  if (type === "print") return "the print preview";
  // The browser words this one itself, and doesn't pass the words on.
  const text = type === "beforeunload" ? "Leave site? Changes you made may not be saved." : message;
  return `a dialog (${type}): ${JSON.stringify(text.slice(0, MAX_TOLD_LENGTH))}`;
}
