import { z } from "@korvane/protocol";

/** What closing the main window does. */
export const CloseBehavior = z.enum(["ask", "hide", "quit"]);
export type CloseBehavior = z.infer<typeof CloseBehavior>;
