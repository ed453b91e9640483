import type { ComposerAttachment } from "../../../chat/ui/composer/attachments/AttachmentList.ts";
import type { Scenario, ScenarioField } from "../templates/catalogRecords.ts";

/** What both forms take. */
export interface ScenarioFormProps {
  scenario: Scenario;
  /** The template's own, in form order. */
  fields: readonly ScenarioField[];
  onClose(): void;
  /** Only the media form gives files. They replace the composer's attachments, even when there are none. */
  onFillPrompt(text: string, files?: ComposerAttachment[]): void;
}
