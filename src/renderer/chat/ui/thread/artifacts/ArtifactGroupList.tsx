/*
 * Filters the files by the query and gives each type that is left a heading and its cards, or
 * shows a status line, which screen readers can announce, when none is left.
 */
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { ArtifactCards } from "./ArtifactCards.tsx";
import { groupArtifactsByType, type ShownArtifacts } from "./artifactOrder.ts";

/** The output files whose names hold `query`, under the headings of their types. */
export function ArtifactGroupList({ artifacts, query, ...cards }: ShownArtifacts & { query: string }) {
  const { t } = useTranslation("chat");
  // Worked out on each render, so the groups follow the query as it is typed.
  const groups = groupArtifactsByType(artifacts, query);
  if (groups.length === 0)
    return (
      <p role="status" className="py-8 text-center text-muted-foreground text-sm">
        {t("artifact.noMatches")}
      </p>
    );
  return (
    <div className="flex flex-col gap-4">
      {groups.map(([group, members]) => (
        <section key={group}>
          <h3 className="mb-2 font-medium text-gray-600 text-xs">{t(`artifact.groups.${group}`)}</h3>
          <div className="flex flex-wrap gap-2">
            <ArtifactCards {...cards} artifacts={members} />
          </div>
        </section>
      ))}
    </div>
  );
}
