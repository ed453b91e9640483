/*
 * Wraps a region's component so that it loads and fails by itself. The error boundary lies outside
 * the `Suspense`, so it also catches a lazy component whose loading fails; while one loads, the
 * region is empty. After an error `RegionUnavailable` takes the region's place, and its button
 * calls the boundary's `reset`.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { type ComponentType, Suspense } from "react";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { workbenchRegionTexts } from "../../i18n/workbenchRegionTexts.ts";
import { ErrorBoundary } from "../../shell/errors/ErrorBoundary.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";

type Region = "navigation" | "workspace" | "assistant" | "history";

/** Keeps a region's failure, and its loading, from the other regions. */
export function inRegionBoundary<Props extends object>(region: Region, Content: ComponentType<Props>) {
  // For "history" this gives "workbench-history", which serves as both scope and page type.
  const scope = `workbench-${region}`;
  // Each call makes a new component type. Call `inRegionBoundary` outside of rendering, or React
  // would unmount the region and lose its state at each render.
  return function RegionErrorBoundary(props: Props) {
    return (
      <ErrorBoundary
        context={{ scope, pageType: scope }}
        fallback={({ reset }) => <RegionUnavailable region={region} onRetry={reset} />}
      >
        <Suspense>
          <Content {...props} />
        </Suspense>
      </ErrorBoundary>
    );
  };
}

/** The collapsed navigation has room only for the icon and the button. */
function RegionUnavailable({ region, onRetry }: { region: Region; onRetry(): void }) {
  const { t } = useTranslation("common");
  // The texts name the history "assistantHistory"; the other three regions have the same key in
  // both places.
  const name = useTexts(workbenchRegionTexts)(region === "history" ? "assistantHistory" : region);
  return (
    <div role="alert" className="@container h-full">
      <StatusPanel
        className="h-full @max-[100px]:px-0"
        icon={<WarningCircleIcon className="text-destructive" />}
        title={<span className="@max-[100px]:sr-only">{t("workbenchRegionUnavailable", { region: name })}</span>}
        description={<span className="@max-[100px]:sr-only">{t("workbenchRegionUnavailableDescription")}</span>}
      >
        <Button size="sm" variant="outline" className="@max-[100px]:px-1.5" onClick={onRetry}>
          {t("retry")}
        </Button>
      </StatusPanel>
    </div>
  );
}
