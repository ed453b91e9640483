import { nonBlankText, nonNegativeInteger, strictRecord, taggedBy, z } from "@korvane/protocol";

const request = {
  requestId: nonBlankText,
  routeKind: z.enum(["auth-callback", "workspace-switch"]),
  currentAccountId: nonBlankText,
  currentCompanyId: nonBlankText,
  targetAccountId: nonBlankText,
  source: nonBlankText.nullable(),
};

/** A link that would replace the account, or leave a company with running work, waits for the user's word. */
export const PendingDeepLinkRequest = taggedBy("kind", [
  strictRecord({ ...request, kind: z.literal("confirm-account-switch"), targetCompanyId: nonBlankText.nullable() }),
  strictRecord({
    ...request,
    kind: z.literal("confirm-company-switch"),
    targetCompanyId: nonBlankText,
    runningSessionCount: nonNegativeInteger,
    runningInstallJobCount: nonNegativeInteger,
  }).refine(
    ({ runningSessionCount, runningInstallJobCount }) => runningSessionCount > 0 || runningInstallJobCount > 0,
    "At least one running operation is required for company switch confirmation",
  ),
]);
export type PendingDeepLinkRequest = z.infer<typeof PendingDeepLinkRequest>;

export const DeepLinkSwitchDecision = strictRecord({
  requestId: nonBlankText,
  decision: z.enum(["confirm", "cancel"]),
});
export type DeepLinkSwitchDecision = z.infer<typeof DeepLinkSwitchDecision>;

/** "stale": the request had been replaced or answered already, and nothing was done. */
export const DeepLinkSwitchResolution = strictRecord({ status: z.enum(["completed", "stale"]) });
export type DeepLinkSwitchResolution = z.infer<typeof DeepLinkSwitchResolution>;
