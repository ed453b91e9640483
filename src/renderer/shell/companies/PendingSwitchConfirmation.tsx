/*
 * Puts the main process's pending deep-link request to the user and sends back the decision. The
 * request comes from a first read or a push; after each delivered decision it is read again, so
 * the dialog goes away or turns to the next request.
 */
import { useState } from "react";
import type { DeepLinkSwitchDecision } from "#shared/auth/deepLinkRequests.ts";
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { getErrorMessageText } from "../getErrorMessageText.ts";
import { SwitchDialog } from "./SwitchDialog.tsx";
import { usePushedValue } from "./usePushedValue.ts";

/**
 * For each kind, the toast's title and then the description used when the error has no text of its
 * own.
 */
const FAILURE_KEYS = {
  account: ["switchAccountFailed", "unknownAccountSwitchError"],
  company: ["switchCompanyFailed", "unknownCompanySwitchError"],
} as const;

/** Asks about a link that would replace the account, or leave a company with running work. */
export function PendingSwitchConfirmation() {
  const { getPendingDeepLinkRequest, onPendingDeepLinkRequest, resolvePendingDeepLinkRequest } = window.authAPI;
  const [request, setRequest] = usePushedValue(getPendingDeepLinkRequest, onPendingDeepLinkRequest);
  const [isResolving, setResolving] = useState(false);
  if (!request) return null;
  const { requestId } = request;
  // Every kind but the account one is shown as a company switch.
  const kind = request.kind === "confirm-account-switch" ? "account" : "company";

  async function resolve(decision: DeepLinkSwitchDecision["decision"]): Promise<void> {
    // One decision at a time: a cancel during a running confirm is ignored.
    if (isResolving) return;
    setResolving(true);
    try {
      await resolvePendingDeepLinkRequest({ requestId, decision });
      // The decision has been delivered by now, so a failed read counts as no request and must not
      // be shown as a failed switch. If the delivery itself fails, the request stays and can be
      // answered again.
      setRequest(await getPendingDeepLinkRequest().catch(() => null));
    } catch (error) {
      const [title, unknown] = FAILURE_KEYS[kind];
      toast.error({ title: translate(title), description: getErrorMessageText(error) || translate(unknown) });
    } finally {
      setResolving(false);
    }
  }

  return (
    <SwitchDialog
      kind={kind}
      isSwitching={isResolving}
      onConfirm={() => resolve("confirm")}
      onCancel={() => resolve("cancel")}
    />
  );
}
