import { CloudXIcon } from "@phosphor-icons/react/CloudX";
import { HardDriveIcon } from "@phosphor-icons/react/HardDrive";
import { useState } from "react";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

interface CacheOptionsDialogProps {
  store: BrowserStoreEntry;
  open: boolean;
  onOpenChange(open: boolean): void;
}

const CHOICES = [
  { name: "clearLocalCache", Icon: HardDriveIcon },
  { name: "clearAllCache", Icon: CloudXIcon },
] as const;
type Choice = (typeof CHOICES)[number]["name"];

export function CacheOptionsDialog({
  store: { storeId, envId, storeName },
  open,
  onOpenChange,
}: CacheOptionsDialogProps) {
  const { t } = useTranslation("browser");
  const [running, setRunning] = useState<Choice | null>(null);

  async function clear(choice: Choice) {
    setRunning(choice);
    try {
      if (choice === "clearAllCache" && envId) await window.browserModeAPI.clearAllProfile(storeId, envId);
      else await window.browserModeAPI.clearProfile(storeId);
      toast.success(t("cacheCleared"));
      onOpenChange(false);
    } catch {
      toast.error(t("clearCacheFailedRetry"));
    } finally {
      setRunning(null);
    }
  }

  return (
    <Dialog.Root open={open} onOpenChange={onOpenChange}>
      <Dialog.Backdrop />
      <Dialog.Popup>
        <Dialog.Close aria-label={t("closeCacheOptions")} />
        <Dialog.Header>
          <Dialog.Title>{t("clearCache")}</Dialog.Title>
          <Dialog.Description>
            {/* One press signs the store out, and the row that was meant may have been the next one. */}
            <span className="wrap-anywhere block font-medium text-foreground">{storeName}</span>
            {t("clearCacheChooseDescription")}
          </Dialog.Description>
        </Dialog.Header>
        <div className="mt-4 flex flex-col gap-2">
          {CHOICES.map(({ name, Icon }) => (
            <button
              key={name}
              type="button"
              disabled={running !== null || (name === "clearAllCache" && !envId)}
              aria-busy={running === name}
              className="focus-ring flex items-center gap-3 rounded-lg border border-input px-4 py-3 text-left text-sm enabled:hover:bg-gray-50 disabled:cursor-not-allowed disabled:not-aria-busy:opacity-50"
              onClick={() => clear(name)}
            >
              {running === name ? <Spinner size={18} /> : <Icon aria-hidden size={18} className="shrink-0" />}
              <span>
                <span className="block font-medium">{t(name)}</span>
                <span className="block text-muted-foreground text-xs">{t(`${name}Description`)}</span>
              </span>
            </button>
          ))}
        </div>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
