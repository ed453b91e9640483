import type { BiDashboardReference, ChatReference, RequestedSkill } from "@korvane/protocol";
import type { Node } from "@tiptap/pm/model";
import type { ChatSendPayload, ComposerContentPart } from "../../../runtime/requests/ChatSendPayload.ts";
import { trimMessage } from "../../../trimMessage.ts";
import type { FileReferenceItem } from "../pickers/fileReferences.ts";
import { boardOf, type Chip, chipOf } from "./chips.ts";

export type WrittenMessage = Pick<
  ChatSendPayload,
  "text" | "contentParts" | "references" | "requestedSkills" | "biDashboard"
>;

/** What the editor's document says, as the agent will read it and as its parts. */
export function readMessage(document: Node): WrittenMessage {
  const contentParts: ComposerContentPart[] = [];
  const references: ChatReference[] = [];
  const requestedSkills: RequestedSkill[] = [];
  let biDashboard: BiDashboardReference | undefined;
  let text = "";
  let run = "";
  /** Where the last name of a skill or file ends. */
  let nameEnd = -1;

  function closeRun() {
    if (run) contentParts.push({ type: "text", content: run });
    // People type on right behind a chip, whose edge they see.
    if (text.length === nameEnd && /^[\p{L}\p{N}]/u.test(run)) text += " ";
    text += run;
    run = "";
  }

  function addChip({ type, attrs }: Chip) {
    closeRun();
    if (type === "skill") {
      const { skillId, slug, source } = attrs;
      const order = requestedSkills.length + 1;
      const id = `${skillId}-${order}`;
      requestedSkills.push({ id, skillId, order, ...(source && { source }) });
      contentParts.push({ type, id, skillId, slug });
      text += `/${slug}`;
      nameEnd = text.length;
    } else if (type === "fileRef") {
      const reference = referenceTo(attrs, references);
      references.push(reference);
      contentParts.push({ type, referenceId: reference.id ?? "" });
      text += `@${reference.id ?? ""}`;
      nameEnd = text.length;
    } else {
      const board = boardOf(attrs);
      biDashboard ??= board;
      contentParts.push({ type: "bi-dashboard-ref", partId: `bi-dashboard-${board.placeholderId}`, ...board });
      // The agent gets the figures of one. Any other it can look up by its name.
      if (!board.context || biDashboard !== board) text += `[${board.title}]`;
    }
  }

  document.forEach((paragraph, _offset, index) => {
    if (index > 0) run += "\n";
    paragraph.forEach((node) => {
      const chip = node.isText ? undefined : chipOf(node);
      if (chip) addChip(chip);
      else run += node.isText ? (node.text ?? "") : "\n";
    });
  });
  closeRun();

  return {
    text: trimMessage(text),
    contentParts,
    ...(references.length > 0 && { references }),
    ...(requestedSkills.length > 0 && { requestedSkills }),
    ...(biDashboard && { biDashboard }),
  };
}

/** "prices.csv" and "prices.xlsx" both want the id "prices". The later one gets "prices-2". */
function referenceTo(file: FileReferenceItem, earlier: ChatReference[]): ChatReference {
  const { referenceId, kind, title, locatorType, locator, mimeType } = file;
  const isTaken = (wanted: string) => earlier.some((other) => other.id === wanted && other.locator !== locator);
  let id = referenceId;
  for (let count = 2; isTaken(id); count++) id = `${referenceId}-${count}`;
  const onDisk = kind === "project_file" && { filePath: locator, fileName: title };
  return { id: id || null, kind, title, locatorType, locator, mimeType: mimeType || null, ...onDisk };
}
