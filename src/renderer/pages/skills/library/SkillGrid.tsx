/*
 * Lays the library's items out in a responsive grid and picks a card or a placeholder for each by
 * its `syncCardState`.
 */
import { useSwitchSkill } from "../service/useSwitchSkill.ts";
import { SkillCard, SkillPlaceholderCard } from "./SkillCard.tsx";
import type { SkillGridItem } from "./SkillGridItem.ts";

export function SkillGrid({ items, search }: { items: SkillGridItem[]; search: string }) {
  const switchSkill = useSwitchSkill();
  return (
    <div className="page-x grid grid-cols-[repeat(auto-fill,minmax(min(320px,100%),1fr))] gap-3 pt-1 pb-4">
      {items.map((item) => {
        // Two sources may hold skills of the same name, so the name alone wouldn't be a unique
        // key.
        const key = `${item.source}:${item.name}`;
        if (item.syncCardState === "initializing") return <SkillPlaceholderCard key={key} title={item.title} />;
        // The source's sync state changes with the progress of other skills.
        const { syncState: _, ...skill } = item;
        return <SkillCard key={key} {...skill} search={search} onSwitch={switchSkill} />;
      })}
    </div>
  );
}
