import type { ChatArtifact } from "@korvane/protocol";
import { textOf } from "../../ground/model/messageText.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Turn } from "../../ground/store/Turn.ts";

/** Why an ended turn has failed, else its last words, else its files. Empty when it has left nothing. */
export function resultOfTurn(store: CompanyStore, turn: Turn, listOf = namesOf): string {
  if (turn.error) return turn.error.message;
  const files = store.turns.logicalTurnOf(turn).flatMap(({ id }) => store.artifacts.ofTurn(id));
  return textOf(store.messages.find(turn.finalAssistantMessageId ?? "")) || listOf(files);
}

/** For the agent that waits. One that was cut off has noted on its way what would else have to be found out again. */
export function findingsOf(store: CompanyStore, turn: Turn): string {
  if (turn.status === "completed") return resultOfTurn(store, turn, pathsOf);
  const turns = store.turns.logicalTurnOf(turn);
  const parts = store.messages.ofTurns(turns).flatMap((message) => (message.role === "user" ? [] : message.parts));
  const remarks = parts.flatMap((part) => (part.type === "text" ? part.text : []));
  return [...remarks, pathsOf(turns.flatMap(({ id }) => store.artifacts.ofTurn(id)))].filter(Boolean).join("\n");
}

const namesOf = (files: ChatArtifact[]) => files.map(({ fileName }) => fileName).join(", ");

/** For whoever has to open them. */
const pathsOf = (files: ChatArtifact[]) => files.map(({ filePath, fileName }) => filePath ?? fileName).join("\n");
