import type { BackupPreview } from "#shared/dataTransfer/backupImport.ts";
import { useTexts } from "../../i18n/useTranslation.ts";
import { useSessionScope } from "../state/sessionScope.ts";
import { backupTexts } from "./backupTexts.ts";

/** An import replaces what everybody has on this device, also those who don't know of it. */
export function LostAccountsNote({ preview }: { preview: BackupPreview }) {
  const textOf = useTexts(backupTexts);
  const own = useSessionScope()?.accountId;
  const isOnlyOwn = preview.missingAccountIds.every((id) => id === own);
  return isOnlyOwn ? null : <p className="text-warning">{textOf("lacksAccounts")}</p>;
}
