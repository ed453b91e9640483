import { nonBlankText, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { BiBoardSnapshot } from "./boardSnapshot.ts";

/** A board, some of its modules or one metric, handed to the agent as a card. Without `context` it names a tree node. */
export const BiDashboardReference = withRules(
  strictRecord({
    placeholderId: nonBlankText,
    title: nonBlankText,
    locatorType: z.enum(["nodeId", "url", "metricId"]),
    locator: nonBlankText,
    context: BiBoardSnapshot.optional(),
  }),
  ({ locatorType, locator, context }, report) => {
    if (!context) {
      if (locatorType !== "nodeId") report(["context"], "The source board context is required");
      return;
    }
    if ((locatorType === "metricId") !== (context.scope === "metric")) {
      report(["locatorType"], "Metric references must use the active metric ID");
    }
    if (locatorType === "url" && locator !== context.board.url) {
      report(["locator"], "The URL identity must match the source board URL");
    }
  },
);
export type BiDashboardReference = z.infer<typeof BiDashboardReference>;

/** A reference that a board frame has just made. Only stored ones and those of a chat request may lack `context`. */
export const NewBiDashboardReference = BiDashboardReference.refine(
  (reference): reference is BiDashboardReference & { context: BiBoardSnapshot } => reference.context !== undefined,
  { path: ["context"], message: "New BI references require a source board URL and scope" },
);
export type NewBiDashboardReference = z.infer<typeof NewBiDashboardReference>;
