import { SKILL_NAME_MAX_LENGTH, skillNameFault } from "@korvane/protocol";
import type { Wording } from "../../ground/model/wording.ts";

/** What is wrong with the name, in the words of the pages. Undefined when nothing is. */
export function skillNameProblem(name: string, say: Wording): string | undefined {
  switch (skillNameFault(name)) {
    case "empty":
      return say("skillLibrary.skillNameCannotBeEmpty");
    case "characters":
      return say("skillLibrary.skillNameInvalidCharacters");
    case "length":
      return say("skillLibrary.skillNameMaxLength", { count: SKILL_NAME_MAX_LENGTH });
    default:
      return undefined;
  }
}
