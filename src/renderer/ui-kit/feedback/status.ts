export type Status = "info" | "success" | "warning" | "error";

export const STATUS_COLORS: Record<Status, { text: string; tint: string }> = {
  info: { text: "text-info", tint: "bg-info-tint" },
  success: { text: "text-success", tint: "bg-success-tint" },
  warning: { text: "text-warning", tint: "bg-warning-tint" },
  error: { text: "text-destructive", tint: "bg-destructive-tint" },
};

/** How a message tells a screen reader of itself: at once, or when the reader is idle. */
export function announcement(urgent: boolean) {
  return {
    role: urgent ? "alert" : "status",
    "aria-live": urgent ? "assertive" : "polite",
    "aria-atomic": true,
  } as const;
}
