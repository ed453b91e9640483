/*
 * Turns errors of backup import and export into a kind for classification or a title and
 * description for the user. Both ways match the error's text against ordered rule lists, so the
 * order of entries is part of the behaviour. Import descriptions look at the refusals first, then
 * at the import rules, and fall back to a general text. Changing the wording of an error in the
 * main process can silently move it to another rule.
 */
import { foldersInTheWay } from "#shared/dataTransfer/lackOfRoom.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { currentLanguage, type Translate, translate } from "../../i18n/i18n.ts";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { getErrorMessageText } from "../getErrorMessageText.ts";
import { backupTexts } from "./backupTexts.ts";

/** Only an error's text crosses from the main process. The first rule with a matching phrase wins. */
type Rule = readonly [kind: string, textKey: string, phrases: RegExp];

/** What the rules below have no words for. */
const REFUSALS = [
  ["importPending", /pending restart/i],
  ["importGaveWay", /came in between/i],
  ["draftsNotSaved", /draft save cancelled/i],
  ["unpacksTooFar", /compression-ratio/i],
] as const;

/**
 * The last rule matches any text with "backup" in it and must stay last. "Backup changed after
 * preview" would otherwise be "invalid" instead of "changed".
 */
const IMPORT_RULES = [
  ["insufficientSpace", "backupFailureInsufficientSpace", /insufficient disk space|enospc/i],
  ["tooLarge", "backupFailureTooLarge", /exceeds the size limit|too many entries|compression-ratio/i],
  ["incompatible", "backupFailureIncompatible", /newer than the current supported schema/i],
  ["changed", "backupFailureChanged", /changed after preview/i],
  [
    "unavailable",
    "backupFailureFileUnavailable",
    /enoent|eacces|permission denied|source is missing|location is invalid/i,
  ],
  ["invalid", "backupFailureInvalid", /backup|sqlite integrity|file name is invalid/i],
] as const satisfies Rule[];

/**
 * A taken file name is checked before lack of space, so a message that mentions both asks for
 * another name. The const assertion keeps the kinds as literals, which gives the classifiers a
 * precise union as result.
 */
const EXPORT_RULES = [
  ["destinationExists", "backupExportFailureFileExists", /file already exists|eexist/i],
  ["insufficientSpace", "backupExportFailureInsufficientSpace", /enospc|no space left|insufficient disk space/i],
  ["tooLarge", "backupExportFailureTooLarge", /exceeds the size limit|efbig|file too large/i],
  ["dataBusy", "backupExportFailureDataBusy", /sqlite checkpoint is busy|ebusy/i],
  ["localDataInvalid", "backupExportFailureLocalDataInvalid", /sqlite integrity|main database is not available/i],
  [
    "destinationUnavailable",
    "backupExportFailureLocationUnavailable",
    /eacces|eperm|erofs|permission denied|operation not permitted/i,
  ],
] as const satisfies Rule[];

/**
 * Refusals aren't consulted here: a compression-ratio error is classified as "tooLarge", though
 * its description uses the "unpacksTooFar" text.
 */
export const classifyImportError = (error: unknown) => ruleFor(IMPORT_RULES, error)?.[0] ?? "unknown";
export const classifyExportError = (error: unknown) => ruleFor(EXPORT_RULES, error)?.[0] ?? "unknown";

/** The sign-in page and the settings each have these texts in their namespace. */
export type BackupTexts = Translate<"common"> | Translate<"settings">;

/**
 * The phase decides the title and the ending. A failed import adds that the data is unchanged; a
 * failed preview doesn't.
 */
export function describeBackupImportFailure(error: unknown, phase: "preflight" | "import", t: BackupTexts) {
  const refusal = REFUSALS.find(([, phrases]) => phrases.test(getErrorMessageText(error)))?.[0];
  const say = textLookup(backupTexts, currentLanguage());
  const folders = foldersInTheWay(getErrorMessageText(error));
  const reason = refusal ? say(refusal) : t(ruleFor(IMPORT_RULES, error)?.[1] ?? "backupFailureUnknown");
  // The parts are joined without a separator, so any space between sentences has to come from the
  // texts. With no folders named in the error, the reason stands alone.
  const description = folders.length > 0 ? reason + say("replacedTakesRoom", { folders: folders.join(", ") }) : reason;
  if (phase === "preflight") return { title: t("backupPreviewFailed"), description };
  return { title: t("backupImportFailed"), description: description + t("backupImportDataUnchanged") };
}

export function describeBackupExportFailure(error: unknown, t: Translate<"settings">) {
  const description = t(ruleFor(EXPORT_RULES, error)?.[1] ?? "backupExportFailureUnknown");
  return { title: t("backupCreateFailed"), description };
}

/** It may come minutes after the click, so it stays until it was read. */
export function showBackupFailure({ title, description }: ReturnType<typeof describeBackupImportFailure>): void {
  Dialog.error({ title, children: description, confirmText: translate("common:close"), onConfirm() {} });
}

/**
 * Undefined means that no phrase matched, and callers supply their own fallback. The patterns
 * carry no global flag; with one, test() would remember its position between calls and skip
 * matches.
 */
function ruleFor<Known extends Rule>(rules: readonly Known[], error: unknown): Known | undefined {
  const message = getErrorMessageText(error);
  return rules.find(([, , phrases]) => phrases.test(message));
}
