import type { DialogWatch, PageDialog } from "../devtools/pages/PageDialogs.ts";
import { BrowserToolError } from "./BrowserToolError.ts";

const MAX_TOLD_LENGTH = 1000;

/** Ends with the text of a dialog that is open or opens meanwhile. The answer is left to the person. */
export async function unlessDialogOpens<Result>(watch: DialogWatch, work: () => Result): Promise<Awaited<Result>> {
  if (watch.open) throw failureOf(watch.open);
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

function failureOf({ type, message }: PageDialog): BrowserToolError {
  // The browser words this one itself, and doesn't pass the words on.
  const text = type === "beforeunload" ? "Leave site? Changes you made may not be saved." : message;
  const quoted = JSON.stringify(text.slice(0, MAX_TOLD_LENGTH));
  return new BrowserToolError(
    "TOOL_RUNTIME_ERROR",
    `the page opened a dialog (${type}): ${quoted}. It waits for the user's answer; opening an address cancels it`,
  );
}
