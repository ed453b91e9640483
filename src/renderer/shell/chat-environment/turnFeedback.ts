/*
 * Posts a user's rating of a turn to the business API in the name of whoever was signed in at the
 * click. The factory takes the identity and the access token at once, and the function it returns
 * compares them with the state at the time it runs. Only if account and company still fit does the
 * feedback go on to be checked, put into the API's field names and sent. The identity, the
 * feedback, the app's data and the answer each have their own schema.
 */
import { check, checked, isSameContext, nonBlankText, nonEmptyText, openRecord, z } from "@korvane/protocol";
import { type ApiClientRequest, COMPANY_HEADER } from "../http/ApiClient.ts";
import { getApiClient } from "../http/getApiClient.ts";
import { getCurrentAccessToken } from "../http/heldSession.ts";
import { getAppState } from "../state/useAppStateStore.ts";

const TURN_FEEDBACK_TIMEOUT_MS = 10_000;

const text = (maxLength: number) => nonBlankText.max(maxLength);

const TurnFeedbackInput = openRecord({
  sessionId: text(128),
  turnId: text(128),
  value: z.enum(["up", "down", "unrated"]),
  tags: z.array(text(64)).max(20).optional(),
  reason: text(500).nullish(),
  feedbackSurface: z.enum(["turn_end", "error_card"]),
  terminalStatus: z.enum(["completed", "failed", "interrupted"]),
  errorCode: text(128).nullish(),
});
export type TurnFeedbackInput = z.infer<typeof TurnFeedbackInput>;

const FeedbackIdentity = openRecord({
  accountId: text(128),
  companyId: text(128),
  companyName: text(255),
  displayName: text(128),
});
type FeedbackIdentity = z.infer<typeof FeedbackIdentity>;

const FeedbackApp = openRecord({ appVersion: text(50).optional(), arch: text(20).optional() });

/**
 * Only a success whose sync is still "pending" fits; the answer confirms receipt, not a finished
 * sync.
 */
const TurnFeedbackResponse = openRecord({
  success: z.literal(true),
  data: openRecord({ id: nonEmptyText, created: z.boolean(), sync_status: z.literal("pending") }),
});

/**
 * Called at the click; the handler copies the feedback to the business API once the agent has taken it.
 * The copy goes out as who clicked, or not at all.
 */
export function createFeedbackSyncHandler(): (feedback: TurnFeedbackInput) => Promise<void> {
  // This must run before anything is awaited, or a switch of company in the meantime could change
  // who the feedback is from.
  const identity = checked(FeedbackIdentity, readFeedbackIdentity());
  const accessToken = getCurrentAccessToken();
  return async (feedback) => {
    // Read again, because the session may have changed since the click: clicked in company A and
    // now in B, nothing is sent. An identity that no longer fits the schema, as after a sign-out,
    // ends quietly here.
    const current = check(FeedbackIdentity, readFeedbackIdentity());
    if (!accessToken || !current.ok || !isSameContext(current.value, identity)) return;
    await submitTurnFeedback(feedback, identity, {
      headers: { Authorization: `Bearer ${accessToken}`, [COMPANY_HEADER]: identity.companyId },
      skipAuthToken: true,
      skipAuthRefresh: true,
      skipCompanyHeader: true,
    });
  };
}

function readFeedbackIdentity() {
  const { session, access } = getAppState();
  const { accountId, companyId } = session;
  // The account id stands in for a missing display name. The company name has no such substitute,
  // so without an access context the identity does not fit its schema.
  const displayName = access.context?.member.displayName ?? accountId;
  return { accountId, companyId, companyName: access.context?.company.name, displayName };
}

async function submitTurnFeedback(given: TurnFeedbackInput, identity: FeedbackIdentity, options: ApiClientRequest) {
  const feedback = checked(TurnFeedbackInput, given);
  const { appVersion, arch } = checked(FeedbackApp, await window.systemAPI.getAppIdentity());
  // Each call makes a new feedback_id. Absent tags become an empty list, an absent reason or error
  // code becomes null.
  const body = {
    feedback_id: crypto.randomUUID(),
    company_id: identity.companyId,
    company_name: identity.companyName,
    account_id: identity.accountId,
    display_name: identity.displayName,
    session_id: feedback.sessionId,
    turn_id: feedback.turnId,
    value: feedback.value,
    tags: feedback.tags ?? [],
    reason: feedback.reason ?? null,
    feedback_surface: feedback.feedbackSurface,
    terminal_status: feedback.terminalStatus,
    error_code: feedback.errorCode ?? null,
    app_version: appVersion,
    arch,
  };
  // The timeout comes after the spread, so it wins over one given in the options.
  const request = { ...options, timeoutMs: TURN_FEEDBACK_TIMEOUT_MS };
  checked(TurnFeedbackResponse, await getApiClient().post("business/api/v1/turn-feedbacks", body, request));
}
