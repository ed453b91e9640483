import type { Shell } from "@korvane/shell";
import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";

const OPEN_DATA_DIRECTORY = 1;

/** Tells the user, then ends the process whatever the answer. */
export async function showStartupFailedDialog(
  failure: unknown,
  { app, dialogs, desktop }: Pick<Shell, "app" | "dialogs" | "desktop">,
  log: Logger,
): Promise<void> {
  try {
    const { button } = await dialogs.message({
      type: "error",
      title: "Startup Failed",
      message: "The application could not initialize. Please restart.",
      detail: errorMessage(failure),
      buttons: ["Quit", "Open Data Directory"],
      defaultId: 0,
      cancelId: 0,
    });
    const refusal = button === OPEN_DATA_DIRECTORY ? await desktop.openPath(app.path("userData")) : "";
    if (refusal) log.warn("[bootstrap] the data directory could not be opened:", refusal);
  } catch (error) {
    log.warn("[bootstrap] the startup failure could not be shown:", error);
  }
  app.exit(1);
}
