/*
 * Loads the scenario catalog, lets the user browse it by category and offers a form for the chosen
 * template. TemplateGallery settles the query and mounts LoadedGallery once there is data, so
 * LoadedGallery can shuffle the featured templates in its first render. The shown category is
 * local state, while the chosen template belongs to the parent: a card and the dialog's close both
 * report through onChoose, and the dialog gets whatever comes back as `chosen`.
 */
import { useQuery } from "@tanstack/react-query";
import { once } from "es-toolkit";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { pageSettings } from "../../../shell/pageSettings.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { ScenarioFormDialog } from "../form/ScenarioFormDialog.tsx";
import type { ScenarioFormProps } from "../form/ScenarioFormProps.ts";
import type { Scenario, ScenarioCatalog } from "../templates/catalogRecords.ts";
import { createScenarioCatalog } from "../templates/createScenarioCatalog.ts";
import { shuffleFeaturedScenarios } from "../templates/shuffleFeaturedScenarios.ts";
import { ScenarioCard } from "./ScenarioCard.tsx";
import { ScenarioCategoryStrip } from "./ScenarioCategoryStrip.tsx";

interface TemplateGalleryProps extends Pick<ScenarioFormProps, "onFillPrompt"> {
  /** The template whose form is open. */
  chosen: Scenario | null;
  onChoose(scenario: Scenario | null): void;
}

/**
 * Stands where a category id would, so a category of the catalog must not have this id: its own
 * cards would never be listed.
 */
const FEATURED = "featured";
/**
 * Created at the first load and not on import, because the page settings are read inside; later
 * loads use the same object.
 */
const scenarioCatalog = once(() => createScenarioCatalog(pageSettings().releases));

/** The categories, the cards of one of them, and the form of the chosen template. */
export function TemplateGallery(props: TemplateGalleryProps) {
  const { t } = useTranslation("common");
  // The data doesn't go stale with age, and the query runs even while the browser counts as
  // offline.
  const { data, isError, refetch } = useQuery({
    queryKey: ["scenario-catalog"],
    queryFn: () => scenarioCatalog().getCatalog(),
    staleTime: Number.POSITIVE_INFINITY,
    networkMode: "always",
  });
  if (isError) return <FailedState title={t("somethingWentWrong")} onRetry={refetch} />;
  return data && <LoadedGallery catalog={data} {...props} />;
}

function LoadedGallery({
  catalog,
  chosen,
  onChoose,
  onFillPrompt,
}: TemplateGalleryProps & { catalog: ScenarioCatalog }) {
  const [categoryId, setCategoryId] = useState(FEATURED);
  // Kept, so that the cards don't change places at midnight.
  const [featured] = useState(() =>
    shuffleFeaturedScenarios(catalog, `local:${catalog.version}:${new Date().toISOString().slice(0, 10)}`),
  );
  const listed = categoryId === FEATURED ? featured : catalog.scenarios.filter((it) => it.categoryId === categoryId);

  return (
    <section lang="zh-CN" data-slot="template-gallery" className="mx-auto mt-18 max-w-3xl">
      <ScenarioCategoryStrip categories={catalog.categories} activeCategoryId={categoryId} onChange={setCategoryId} />
      <div className="mt-5 grid grid-cols-[repeat(auto-fill,minmax(min(240px,50%-12px),1fr))] justify-items-center gap-6">
        {listed.map((scenario) => (
          <ScenarioCard key={scenario.id} scenario={scenario} onTry={() => onChoose(scenario)} />
        ))}
      </div>
      <ScenarioFormDialog
        fields={catalog.fields}
        scenario={chosen}
        onClose={() => onChoose(null)}
        onFillPrompt={onFillPrompt}
      />
    </section>
  );
}
