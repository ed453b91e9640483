/*
 * Lists the skills of an active plugin, with their number in the section's title. For an inactive
 * plugin the query is disabled and the list counts as empty, so the section stays with a count of
 * 0.
 */
import type { PluginRecord } from "@korvane/protocol";
import { toTitleCase } from "#shared/toTitleCase.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { usePluginSkills } from "../service/pluginQueries.ts";
import { Section } from "./Section.tsx";

export function PluginSkills({ plugin, isActive }: { plugin: PluginRecord; isActive: boolean }) {
  const { t } = useTranslation("plugins");
  const { data, isLoading } = usePluginSkills(plugin.name, { enabled: isActive });
  // The fixed `[]` keeps skills cached from an earlier active time off the page. While an active
  // plugin's list is loading this is undefined, and the title falls back to the record's
  // `skillCount`.
  const skills = isActive ? data : [];
  return (
    <Section title={`${t("skillsSectionTitle")} (${skills?.length ?? plugin.skillCount})`}>
      {isLoading && <LoadingState text={t("loadingSkills")} className="justify-start py-0" />}
      {!isLoading && !skills?.length && <p className="text-muted-foreground">{t("noSkillsAvailableYet")}</p>}
      {skills && skills.length > 0 && (
        <ul className="divide-y divide-border border-border border-y">
          {skills.map(({ name, description }) => (
            <li key={name} className="wrap-anywhere py-2.5">
              <p className="font-medium">{toTitleCase(name)}</p>
              <p className="text-muted-foreground">{description}</p>
            </li>
          ))}
        </ul>
      )}
    </Section>
  );
}
