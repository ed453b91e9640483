/*
 * Shows the picker, a status text after a failure, and a Retry button only while there is no value
 * to work with. A failed save leaves `ready` true, so the user simply chooses again; a failed
 * first load leaves the picker disabled, and Retry reads the detail once more.
 */
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import { AuthorizationPreferencePicker } from "./AuthorizationPreferencePicker.tsx";
import type { AuthorizationPreferenceHandle } from "./useAuthorizationPreference.ts";

/** The picker for what `useAuthorizationPreference` keeps, with what went wrong beside it. */
export function AuthorizationControl({ preference }: { preference: AuthorizationPreferenceHandle }) {
  const { t } = useTranslation("common");
  const { value, ready, supported, pending, error, change, retry } = preference;
  // A transport that can't store the preference gets no control at all.
  if (!supported) return null;
  return (
    <>
      <AuthorizationPreferencePicker value={value} onChange={change} disabled={!ready} pending={pending} />
      {error && (
        <span
          role="status"
          title={t("authorizationPreferenceFailed")}
          className="line-clamp-2 min-w-0 text-destructive text-xs"
        >
          {t("authorizationPreferenceFailed")}
        </span>
      )}
      {error && !ready && (
        <Button variant="ghost" size="sm" className="px-1.5 text-primary text-xs" onClick={retry}>
          {t("retry")}
        </Button>
      )}
    </>
  );
}
