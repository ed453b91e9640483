import { omitBy } from "es-toolkit";
import { toBeAllowed } from "./leave.ts";
import { namedArguments, type Operation, operationOn, type ToolRun } from "./Tool.ts";

type Kind = "memory" | "skill" | "board" | "alert" | "task" | "plugin" | "service";

/** A change that lasts. The card shows all details, each once. */
export function lastingChange(
  kind: Kind,
  run: ToolRun,
  title: string,
  name: string,
  details: object,
): Operation | undefined {
  const others = omitBy(details, (value) => value === name);
  const shown = operationOn(title, name, namedArguments(run, others));
  return toBeAllowed("keepForLater", run, shown, [{ label: run.say("turn.allowInAnswer"), where: kind }]);
}
