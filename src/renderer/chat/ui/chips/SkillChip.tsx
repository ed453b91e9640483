import { chipClasses } from "./chipClasses.ts";

export interface SkillChipProps {
  slug: string;
  /** Its node is selected in the editor. */
  selected?: boolean;
  /** What a screen reader says in place of the text. */
  label?: string;
}

export function SkillChip({ slug, selected = false, label }: SkillChipProps) {
  return (
    <span {...(label && { role: "img", "aria-label": label })} className={chipClasses(selected)}>
      <span className="truncate">/{slug}</span>
    </span>
  );
}
