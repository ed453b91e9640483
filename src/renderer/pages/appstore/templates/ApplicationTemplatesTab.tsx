/*
 * Shows the dashboard templates of one application by category and lets an authorized member
 * install them. The gallery is loaded for all applications and narrowed here by code, then grouped
 * for the side navigation. A single step decides which dialog is open, and an install begun from a
 * card or from the preview goes through the same group chooser. Telemetry counts the start and the
 * outcome under the place the install was begun from.
 */
import type { BatchInstallStatus, BoardTemplate } from "@korvane/protocol";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { groupBy } from "es-toolkit";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { TemplateGroupChooserDialog } from "../../analysis/install/TemplateGroupChooserDialog.tsx";
import { startTemplatesInstall, useTemplateInstalls } from "../../analysis/install/templateInstalls.ts";
import { useDashboardTemplates } from "../../analysis/service/analysisQueries.ts";
import { DashboardTemplateCard } from "../../analysis/templates/DashboardTemplateCard.tsx";
import { DashboardTemplatePreviewDialog } from "../../analysis/templates/DashboardTemplatePreviewDialog.tsx";
import { TemplateCardPlaceholders } from "../../analysis/templates/TemplateCardPlaceholders.tsx";
import { TEMPLATE_GRID } from "../../analysis/templates/templateGrid.ts";
import type { ApplicationDetail } from "../service/applicationRecords.ts";
import { useChannelErrorReport } from "../service/channelErrors.ts";

/** In the App Store nothing is installed from an overview. */
type Source = "template_center" | "preview";

/**
 * One value for both dialogs, so they can't be open together: choosing to install from the preview
 * replaces it with the group chooser.
 */
type Step = { is: "preview"; template: BoardTemplate } | { is: "install"; template: BoardTemplate; source: Source };

/** The boards that come with an application. Only a member who may use it can install them. */
export function ApplicationTemplatesTab({ detail }: { detail: ApplicationDetail }) {
  const { t } = useTranslation("appstore");
  const gallery = useDashboardTemplates();
  const isStarting = useTemplateInstalls((state) => state.isStarting);
  const [category, setCategory] = useState<string>();
  const [step, setStep] = useState<Step>();
  useChannelErrorReport("agent", gallery.error);

  if (gallery.isPending) return <TemplateCardPlaceholders count={3} />;
  // A failed refetch with earlier data falls through and keeps showing that data; the error panel
  // is for a gallery that never loaded.
  if (gallery.isError && !gallery.data) {
    return <FailedState title={t("assetsLoadFailed")} isRetrying={gallery.isFetching} onRetry={gallery.refetch} />;
  }
  // The code in the gallery may carry blanks around it, so it is trimmed before the comparison. A
  // template without `appType` belongs to no application here and is left out.
  const templates = (gallery.data ?? []).filter(({ appType }) => appType?.trim() === detail.appCode);
  if (templates.length === 0) return <StatusPanel icon={<PresentationChartIcon />} title={t("noAssets")} />;

  // `||` rather than `??`, so a type that is blank after trimming also goes under the "other"
  // label and not under an empty heading.
  const byCategory = groupBy(templates, ({ templateType }) => templateType?.trim() || t("other"));
  const categories = Object.keys(byCategory).sort((a, b) => a.localeCompare(b));
  // An undefined category means all templates. A chosen category that a refetch has removed gives
  // an empty grid instead of an error. The cards take their index from the full list, not from
  // this one: if the second of three templates is the only one in its category, it is shown first
  // but still has index 1.
  const shown = category === undefined ? templates : (byCategory[category] ?? []);
  const canInstall = detail.userAppStatus === "authorized";
  // Without authorization this gives undefined instead of a handler, so neither the cards nor the
  // preview get a way to install.
  const installFrom = (source: Source) =>
    canInstall ? (template: BoardTemplate) => setStep({ is: "install", template, source }) : undefined;

  return (
    <div className="flex items-start gap-6">
      <nav aria-label={t("category")} className="sticky top-32 flex w-40 shrink-0 flex-col gap-0.5">
        {[undefined, ...categories].map((label) => (
          <button
            key={label ?? ""}
            type="button"
            aria-pressed={label === category}
            className={cn(
              "focus-ring flex h-9 items-center gap-2 rounded-md px-2.5 text-left text-sm",
              label === category ? "bg-gray-100 font-medium" : "text-gray-700 hover:bg-gray-50",
            )}
            onClick={() => setCategory(label)}
          >
            <span className="min-w-0 flex-1 truncate">{label ?? t("all")}</span>
            <span className="text-muted-foreground text-xs">
              {(label === undefined ? templates : byCategory[label])?.length}
            </span>
          </button>
        ))}
      </nav>
      <div className={cn(TEMPLATE_GRID, "min-w-0 flex-1")}>
        {shown.map((template) => (
          <DashboardTemplateCard
            key={template.templateCode}
            template={template}
            index={templates.indexOf(template)}
            getApplicationLabel={() => detail.appName}
            onPreview={() => setStep({ is: "preview", template })}
            onInstall={installFrom("template_center")}
          />
        ))}
      </div>
      {step?.is === "preview" && (
        <DashboardTemplatePreviewDialog
          template={step.template}
          onClose={() => setStep(undefined)}
          onInstall={installFrom("preview")}
        />
      )}
      {step?.is === "install" && (
        <TemplateGroupChooserDialog
          defaultName={step.template.templateName}
          isInstalling={isStarting}
          onConfirm={(name, target) => {
            // The dialog closes without waiting for the install. `step` is the value of this
            // render, so clearing the state doesn't take the template away from the call.
            install(detail.appId, step, name, target);
            setStep(undefined);
          }}
          onClose={() => setStep(undefined)}
        />
      )}
    </div>
  );
}

/** Counts how it ends, too, though the tab may be gone by then. */
function install(
  app_id: string,
  { template, source: install_source }: Extract<Step, { is: "install" }>,
  name: string,
  target: string | null,
): void {
  // Works on the arguments of `install` alone and touches no component state, so it can run after
  // the tab is unmounted.
  const countOutcome = ({ items }: BatchInstallStatus) => {
    for (const { templateCode: template_id, state, error } of items) {
      const installed = { app_id, template_id, install_source };
      if (state === "succeeded") trackTelemetryEvent("appstore_asset_install_success", installed);
      // Items that are neither "succeeded" nor "failed" are not counted. With one of each and one
      // in another state, this sends one success and one failure.
      if (state !== "failed") continue;
      trackTelemetryEvent("appstore_asset_install_fail", { ...installed, code: error?.code ?? "UNKNOWN" });
    }
  };
  // Sent before the request, so a start is counted even if no outcome ever follows it.
  trackTelemetryEvent("appstore_asset_install_start", { app_id, template_id: template.templateCode, install_source });
  void startTemplatesInstall({
    templates: [template],
    name,
    target,
    source: install_source,
    onCompleted: countOutcome,
  });
}
