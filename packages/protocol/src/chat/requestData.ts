/*
 * Checks the extra data that a chat request carries: its project, pages, component, files and
 * requested skills. The request data and its context let unknown keys through, while project
 * bindings, page references and skills fail on them. Two rules go beyond single fields. One turns
 * away two retired keys by name, the other checks the load order across a whole list of skills and
 * is exported for the records that hold such a list.
 */
import {
  anyFields,
  keepingRecord,
  nonBlankText,
  positiveInteger,
  type ReportIssue,
  strictRecord,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { ChatAttachment } from "./chatReferences.ts";

export const PageRef = strictRecord({ pageId: nonBlankText, title: nonBlankText });
export type PageRef = z.infer<typeof PageRef>;

const projectField = "Client-injected project binding field. The model must not set it.";

/** The project folder that a page binds to a request. */
export const ProjectBinding = strictRecord({
  projectId: nonBlankText.describe(projectField),
  projectName: nonBlankText.describe(projectField),
  projectPath: nonBlankText.describe(projectField),
  bindingMode: z.enum(["explicit", "default"]).describe(projectField),
});
export type ProjectBinding = z.infer<typeof ProjectBinding>;

/** The screen element that a request came from. */
export const ChatComponentContext = keepingRecord({
  id: nonBlankText.optional(),
  name: nonBlankText.optional(),
  page: nonBlankText.optional(),
});
export type ChatComponentContext = z.infer<typeof ChatComponentContext>;

export const ChatRequestContext = keepingRecord({
  component: ChatComponentContext.optional(),
  files: z.array(ChatAttachment).optional(),
});
export type ChatRequestContext = z.infer<typeof ChatRequestContext>;

/**
 * Unknown keys have to survive here: with a record that drops them, the rule below would find
 * nothing to report, and the retired keys would vanish without a message.
 */
export const ChatRequestData = withRules(
  keepingRecord({
    agentId: nonBlankText.optional(),
    storeId: nonBlankText.optional(),
    url: nonBlankText.optional(),
    project: ProjectBinding.optional(),
    pageRefs: z.array(PageRef).optional(),
    context: ChatRequestContext.optional(),
  }),
  (data, report) => {
    // Tests for the key and not its value, so even a null overrideSkills is reported.
    if ("overrideSkills" in data) {
      report(["overrideSkills"], "data.overrideSkills is no longer supported; use top-level requestedSkills instead");
    }
    if ("capabilityOverrides" in data) {
      report(
        ["capabilityOverrides"],
        "data.capabilityOverrides is no longer supported; chat only accepts user-requested skills",
      );
    }
  },
);
export type ChatRequestData = z.infer<typeof ChatRequestData>;

/** A skill that the user asked to load before the turn runs. */
export const RequestedSkill = strictRecord({
  id: nonBlankText.describe("Entry id for this skill; reuse skillId unless the client supplies one."),
  skillId: nonBlankText.describe("Skill id to load before the turn runs."),
  source: nonBlankText.optional().describe("Optional skill source label, normally supplied by the client."),
  order: positiveInteger.describe("Load order; starts at 1 and must be contiguous."),
  args: anyFields.nullish().describe("Optional skill arguments object."),
});
export type RequestedSkill = z.infer<typeof RequestedSkill>;

/** The rule of every record that carries requested skills. Bare skill ids have no order and don't count. */
export function skillOrderIsContinuous(
  { requestedSkills }: { requestedSkills?: (RequestedSkill | string)[] | null },
  report: ReportIssue,
): void {
  // The flatMap builds a new array, so the sort below leaves the request's own list as it was. A
  // null, absent or empty list gives no orders and passes.
  const orders = (requestedSkills ?? []).flatMap((skill) => (typeof skill === "string" ? [] : skill.order));
  // Skills may come in any sequence, since the orders are sorted first. Orders 2, 1 pass as 1, 2.
  // Orders 1, 2, 2 fail because index 2 needs 3, and 2, 3 fail at index 0, so duplicates, gaps and
  // a wrong start share this one test.
  if (orders.sort((a, b) => a - b).some((order, index) => order !== index + 1)) {
    report(["requestedSkills"], "requestedSkills.order must be a continuous sequence starting at 1");
  }
}
