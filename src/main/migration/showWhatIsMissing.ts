import type { Shell } from "@korvane/shell";
import type { MigratedConversations } from "./migrateConversationStores.ts";
import { migrationTexts } from "./migrationTexts.ts";

export interface MigrationOutcome {
  /** The tabs, projects and favorites could be read. */
  hasRows: boolean;
  /** Missing when not even their folders could be looked at. */
  conversations?: MigratedConversations;
}

/** Tells what has come of the earlier product's data and what hasn't. Nothing when all is there. */
export async function showWhatIsMissing(
  { hasRows, conversations }: MigrationOutcome,
  { app, dialogs }: Pick<Shell, "app" | "dialogs">,
): Promise<void> {
  const t = migrationTexts(app.locale());
  const { lostChats = 0, failedStores = 0, summary } = conversations ?? {};
  const missing = [
    !hasRows && t("rowsMissing"),
    !conversations && t("conversationsMissing"),
    failedStores > 0 && t("storesMissing", { count: failedStores }),
    lostChats > 0 && t("chatsMissing", { count: lostChats }),
  ].filter((line) => line !== false);
  if (missing.length === 0) return;
  const canComeLater = !hasRows || !conversations || failedStores > 0;
  await dialogs.message({
    type: "warning",
    title: t("missingTitle"),
    message: t("missingMessage", { count: summary?.sessions ?? 0 }),
    detail: [...missing.map((line) => `• ${line}`), "", t(canComeLater ? "askedAgain" : "stillThere")].join("\n"),
    buttons: [t("continue")],
    defaultId: 0,
    cancelId: 0,
  });
}
