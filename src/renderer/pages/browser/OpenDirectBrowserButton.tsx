import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button, type ButtonProps } from "../../ui-kit/controls/Button.tsx";
import type { RuntimeStatus } from "./runtimes/RuntimesView.ts";
import { requestLaunch } from "./runtimes/runtimeRequests.ts";

export interface DirectBrowserProps {
  status: RuntimeStatus;
  companyName: string | undefined;
}

export function OpenDirectBrowserButton({ status, companyName, ...look }: DirectBrowserProps & ButtonProps) {
  const { t } = useTranslation("browser");
  return (
    <Button
      loading={status === "launching"}
      disabled={status !== "idle"}
      onClick={() => requestLaunch({ kind: "direct", companyName })}
      {...look}
    >
      <GlobeIcon aria-hidden size={16} />
      {t(status === "running" ? "standardBrowserOpen" : "openStandardBrowser")}
    </Button>
  );
}
