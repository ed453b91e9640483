import { memo, useState } from "react";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import { TruncatedTextWithTooltip } from "../../../ui-kit/display/TruncatedTextWithTooltip.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { browserPageTexts } from "../browserPageTexts.ts";
import type { RuntimeStatus } from "../runtimes/RuntimesView.ts";
import { requestClose, requestFocus, requestLaunch } from "../runtimes/runtimeRequests.ts";
import { CacheOptionsDialog } from "./CacheOptionsDialog.tsx";
import { MarketplaceMark } from "./MarketplaceMark.tsx";
import { describeUnavailableReason, formatPlatformSite, isDeviceExpired } from "./storeDescriptions.ts";

interface StoreRowProps {
  store: BrowserStoreEntry;
  status: RuntimeStatus;
  companyName: string | undefined;
}

const SECOND_LINE = "text-muted-foreground text-xs";

export const StoreEnvironmentRow = memo(function StoreEnvironmentRow(props: StoreRowProps) {
  const { store, status } = props;
  const { t } = useTranslation("browser");
  const more = useTexts(browserPageTexts);
  const [showsCacheOptions, setShowsCacheOptions] = useState(false);
  return (
    <TableRow data-store={store.storeId} data-status={status}>
      <TableCell className="h-14 pl-6">
        <div className="flex items-center gap-3">
          <span className="relative size-5 shrink-0">
            <MarketplaceMark platform={store.platform} />
            {status === "running" && (
              <span
                role="img"
                aria-label={more("running")}
                className="absolute -right-1.5 -bottom-1.5 size-3 rounded-full border-2 border-background bg-success"
              />
            )}
          </span>
          <TruncatedTextWithTooltip text={store.storeName} className="font-medium" />
        </div>
      </TableCell>
      <TableCell>
        <TruncatedTextWithTooltip text={formatPlatformSite(store)} />
        {store.maskedAccount && <TruncatedTextWithTooltip text={store.maskedAccount} className={SECOND_LINE} />}
      </TableCell>
      <TableCell>
        {store.ip ? (
          <>
            <div className="flex items-center gap-1.5">
              <TruncatedTextWithTooltip text={store.location} />
              {isDeviceExpired(store) && <Badge variant="warning">{t("expired")}</Badge>}
            </div>
            <TruncatedTextWithTooltip text={store.ip} className={SECOND_LINE} />
          </>
        ) : (
          <span className="text-gray-500">—</span>
        )}
      </TableCell>
      <TableCell className="pr-6">
        <div className="flex gap-2">
          <StoreActions {...props} onClearCache={() => setShowsCacheOptions(true)} />
        </div>
        <CacheOptionsDialog store={store} open={showsCacheOptions} onOpenChange={setShowsCacheOptions} />
      </TableCell>
    </TableRow>
  );
});

function StoreActions({ store, status, companyName, onClearCache }: StoreRowProps & { onClearCache(): void }) {
  const { t } = useTranslation("browser");
  const { storeId, envId, storeName, platform, site, location, ip } = store;
  if (status === "running") {
    return (
      <>
        <Button size="sm" variant="secondary" className="w-24" onClick={() => requestFocus(storeId)}>
          {t("switch")}
        </Button>
        <Button
          size="sm"
          variant="outline"
          className="text-destructive"
          onClick={() => requestClose({ kind: "store", storeId })}
        >
          {t("stop")}
        </Button>
      </>
    );
  }
  if (!store.launchable) {
    const reason = describeUnavailableReason(store);
    // A button that is really disabled takes no focus, and the keyboard couldn't get at the reason.
    return (
      <Tooltip content={<span className="block max-w-68">{reason}</span>} closeOnClick={false}>
        <Button
          size="sm"
          variant="outline"
          aria-disabled
          aria-description={reason}
          className="w-24 cursor-not-allowed opacity-50 hover:bg-background active:bg-background"
        >
          {t("unavailable")}
        </Button>
      </Tooltip>
    );
  }
  const display = { storeName, companyName, platform, site, location, ip: ip ?? undefined };
  return (
    <>
      <Button
        size="sm"
        variant="outline"
        className="w-24 enabled:text-primary aria-busy:text-primary"
        loading={status === "launching"}
        disabled={status === "closing" || !envId}
        onClick={() => requestLaunch({ kind: "store", storeId, envId: envId ?? undefined, display })}
      >
        {t("launch")}
      </Button>
      <Button
        size="sm"
        variant="secondary"
        className="font-normal text-muted-foreground enabled:animate-settle"
        disabled={status !== "idle"}
        onClick={onClearCache}
      >
        {t("clearCache")}
      </Button>
    </>
  );
}
