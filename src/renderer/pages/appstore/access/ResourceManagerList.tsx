import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Avatar } from "../../../ui-kit/display/Avatar.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { useResourceManagers } from "../service/appStoreQueries.ts";

/** The colleagues who hold a right, and so can give what the member lacks. */
export function ResourceManagerList({ resourceCode }: { resourceCode: string }) {
  const { t } = useTranslation("appstore");
  const { data, isLoadingError, isFetching, refetch } = useResourceManagers(resourceCode);
  if (isLoadingError)
    return <FailedState title={t("administratorsLoadFailed")} isRetrying={isFetching} onRetry={refetch} />;
  if (!data) return <LoadingState text={t("loadingAdministrators")} />;
  if (data.items.length === 0) return <StatusPanel title={t("noEligibleAdministrators")} />;
  return (
    <ul className="max-h-80 overflow-y-auto text-sm">
      {data.items.map(({ memberId, displayName, avatarUrl, email, phone }) => {
        const name = displayName || email || phone;
        const contact = email || phone;
        return (
          <li key={memberId} className="flex items-center gap-3 py-2">
            <Avatar size="lg" src={avatarUrl} alt={displayName ?? ""} fallback={[...(displayName || email || "")][0]} />
            <span className="min-w-0">
              <span className="block truncate font-medium text-foreground">{name}</span>
              <span className="block select-text truncate text-muted-foreground">{contact}</span>
            </span>
          </li>
        );
      })}
    </ul>
  );
}
