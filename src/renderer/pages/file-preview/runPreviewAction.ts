import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";

/** Tells the user how it went. An operation answers `false` when the user has cancelled it. */
export async function runPreviewAction(operation: () => Promise<unknown>, successText?: string): Promise<void> {
  try {
    if ((await operation()) !== false && successText) toast.success(successText);
  } catch {
    toast.error(translate("filePreviewActionFailed"));
  }
}
