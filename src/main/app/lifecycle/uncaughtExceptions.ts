import { systemErrorCode } from "@korvane/files";
import type { Shell } from "@korvane/shell";
import { attempt, once } from "es-toolkit";
import { errorMessage } from "#shared/errorMessage.ts";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";

const FORCED_EXIT_AFTER_MS = 2500;
const RUNTIME = { component: "desktop", operation: "main", stage: "runtime" };
/** A pipe, socket or terminal whose other end has gone or is slow. Nothing of ours is broken by that. */
const TRANSIENT_IO_CODES = new Set(["EPIPE", "EIO", "EAGAIN", "EINTR", "ECONNRESET", "ECONNABORTED", "ETIMEDOUT"]);

export interface UncaughtExceptionOptions {
  shell: Pick<Shell, "app" | "dialogs">;
  log: Logger;
  reporter: FailureReporter;
  /** Keeps the error for a later launch when this one can't report it. */
  recordEarlyFailure(error: unknown): void;
  /** Gets the fatal error's report on its way. */
  deliverFatalReport(): Promise<unknown>;
}

export function isTransientIoError(error: unknown): boolean {
  return TRANSIENT_IO_CODES.has(systemErrorCode(error) ?? "");
}

/** A bug that reaches the top of the process is reported, shown once, and ends the process. */
export function createUncaughtExceptionHandler(options: UncaughtExceptionOptions): (error: unknown) => void {
  const { shell, log, reporter } = options;
  const exit = once(() => shell.app.exit(1));

  const endFatally = once(async (error: unknown) => {
    const forcedExit = setTimeout(exit, FORCED_EXIT_AFTER_MS);
    try {
      reporter.report(error, { ...RUNTIME, code: "MAIN_FATAL", level: "fatal", handled: false });
      await options.deliverFatalReport();
    } finally {
      clearTimeout(forcedExit);
      // The box blocks on purpose: no more of a broken process's code runs behind it. Without a display there is none.
      if (shell.app.isReady()) attempt(() => showUnexpectedError(shell, error));
      exit();
    }
  });

  return (error) => {
    options.recordEarlyFailure(error);
    log.error("[main][uncaughtException]", error);
    if (isTransientIoError(error)) reporter.report(error, { ...RUNTIME, code: "TRANSIENT_IO", level: "warning" });
    else void endFatally(error);
  };
}

function showUnexpectedError({ dialogs }: Pick<Shell, "dialogs">, error: unknown): void {
  dialogs.messageSync({
    type: "error",
    title: "Unexpected Error",
    message: "An unexpected error occurred.",
    detail: errorMessage(error),
    buttons: ["Quit"],
  });
}
