/** One line of the store browsers' diagnostics. */
export interface BrowserConsoleLogEntry {
  id: string;
  timestamp: number;
  level: "log" | "warn" | "error";
  message: string;
  details: unknown;
}
