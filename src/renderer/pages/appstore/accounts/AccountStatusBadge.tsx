/*
 * Draws an account's authorization state as a badge whose colour and text key come from one table,
 * with the language deciding whether the text or the raw state is shown.
 */
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import type { AccountAuthState } from "../service/accountRecords.ts";

/**
 * A missing device binding shares its key with the unauthorized state, so both get the same colour
 * and, unless the badge is calm, the info icon.
 */
const STATES = {
  authorized: { key: "accountAuthSucceeded", variant: "success" },
  unauthorized: { key: "accountAuthUnauthorized", variant: "warning" },
  pending_device_binding: { key: "accountAuthUnauthorized", variant: "warning" },
  connecting: { key: "accountAuthVerifying", variant: "neutral" },
  failed: { key: "accountAuthFailed", variant: "error" },
  expired: { key: "accountAuthExpired", variant: "error" },
} as const;

interface AccountStatusBadgeProps {
  authState: AccountAuthState;
  /** For the accounts that the company's administrators look after: nothing here calls on the member. */
  isCalm?: boolean;
}

/** English users see the service's own word for most states. */
export function AccountStatusBadge({ authState, isCalm = false }: AccountStatusBadgeProps) {
  const { t, language } = useTranslation("appstore");
  const { key, variant } = STATES[authState];
  // The binding state is translated in every language, so its raw identifier isn't shown, while
  // "expired" appears as it is in English.
  const hasText = language.startsWith("zh") || authState === "pending_device_binding";
  return (
    <Badge variant={isCalm && authState === "expired" ? "neutral" : variant}>
      {hasText ? t(key) : authState}
      {!isCalm && key === "accountAuthUnauthorized" && <InfoIcon aria-hidden size={12} />}
    </Badge>
  );
}
