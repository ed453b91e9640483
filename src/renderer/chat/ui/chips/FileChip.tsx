import { lookupFileType } from "../../../files/lookupFileType.ts";
import { CHIP_TITLE, chipClasses } from "./chipClasses.ts";

export interface FileChipProps {
  title: string;
  mimeType?: string | null;
  /** Its node is selected in the editor. */
  selected?: boolean;
}

/** A file named in the middle of a sentence. */
export function FileChip({ title, mimeType, selected = false }: FileChipProps) {
  const { Icon } = lookupFileType(title, mimeType);
  return (
    <span title={title} className={chipClasses(selected)}>
      <Icon aria-hidden size={12} />
      <span className={CHIP_TITLE}>{title}</span>
    </span>
  );
}
