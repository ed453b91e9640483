import type { MessageBox } from "@korvane/shell";
import { FINAL_EXIT_STAGE, type ShutdownReason, type WatchdogHeartbeat } from "./watchdogMessages.ts";

export type RecoveryAction =
  | { action: "terminate" }
  | { action: "prompt-force-quit"; reason: ShutdownReason | null }
  | { action: "prompt-restart" };

type Position = Pick<WatchdogHeartbeat, "phase" | "stage" | "shutdownReason">;

/** What a stall calls for, by where the main process last was. */
export function resolveRecoveryAction({ phase, stage, shutdownReason }: Position): RecoveryAction {
  if (stage === FINAL_EXIT_STAGE) return { action: "terminate" };
  if (phase === "shutdown") return { action: "prompt-force-quit", reason: shutdownReason ?? null };
  return { action: "prompt-restart" };
}

/** An application that a watchdog has restarted isn't restarted again: it would only hang in circles. */
export function offersRestart(position: Position, recoveryDepth: number): boolean {
  return resolveRecoveryAction(position).action === "prompt-restart" && recoveryDepth < 1;
}

/** In Chinese whatever the interface language, which only the stalled process knows. The first button keeps waiting. */
export function getHealthWatchdogRecoveryDialogOptions(position: Position, recoveryDepth: number): MessageBox {
  const { message, button } = wordingFor(position, recoveryDepth);
  return {
    type: "warning",
    title: "Korvane 暂时没有响应",
    message,
    buttons: ["继续等待", button],
    defaultId: 0,
    cancelId: 0,
  };
}

function wordingFor(position: Position, recoveryDepth: number): { message: string; button: string } {
  const recovery = resolveRecoveryAction(position);
  if (recovery.action === "prompt-restart") {
    return {
      message: "Korvane 主进程持续无响应。你可以继续等待，或重启客户端。",
      button: offersRestart(position, recoveryDepth) ? "重启 Korvane" : "退出 Korvane",
    };
  }
  if (recovery.action === "prompt-force-quit" && recovery.reason === "update") {
    return {
      message: "Korvane 在更新退出过程中无响应。强制退出将结束当前客户端，以便更新程序继续。",
      button: "强制退出并继续更新",
    };
  }
  return { message: "Korvane 在退出清理过程中无响应。强制退出可能丢失尚未完成的本地写入。", button: "强制退出" };
}
