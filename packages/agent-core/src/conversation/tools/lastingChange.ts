import { toBeAllowed } from "./leave.ts";
import { namedArguments, type Operation, operationOn, type ToolScope } from "./Tool.ts";

/** A change that lasts. `words` are the sentences that it keeps; the card shows all details. */
export function lastingChange(
  scope: ToolScope,
  title: string,
  name: string,
  details: object,
  words: string[] = [],
): Operation | undefined {
  const shown = operationOn(title, name, namedArguments(scope.run, details));
  return toBeAllowed("keepForLater", scope.sources.originOfStatements(words), scope, shown);
}
