import { ChatAttachment, ChatReference } from "../chat/chatReferences.ts";
import { ProjectBinding, RequestedSkill, skillOrderIsContinuous } from "../chat/requestData.ts";
import {
  anyFields,
  type Check,
  keepingRecord,
  maybeText,
  nonBlankText,
  oneOf,
  type ReportIssue,
  strictRecord,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";

// The descriptions are read by the model, which fills the template when it schedules a task.
const legacy = (role: string) => `Legacy compatibility ${role}, never model input. The model must not set it.`;

export const LegacyCronPayload = keepingRecord({
  payload: keepingRecord({ kind: nonBlankText.describe(legacy("payload kind")) })
    .optional()
    .describe(legacy("payload")),
  delivery: anyFields.optional().describe(legacy("delivery target")),
  deleteAfterRun: z.boolean().optional().describe(legacy("flag")),
});
export type LegacyCronPayload = z.infer<typeof LegacyCronPayload>;

export const CronTaskBindingData = strictRecord({
  project: ProjectBinding.optional().describe(
    "Client-injected project binding. The model must not set it; the desktop task editor or host fills it.",
  ),
  context: strictRecord({
    files: z
      .array(ChatAttachment)
      .optional()
      .describe("Client-injected session attachments. The model must not set them."),
  })
    .optional()
    .describe("Client-injected session context. The model must not set it."),
  __legacyCron: LegacyCronPayload.optional().describe(legacy("payload")),
});
export type CronTaskBindingData = z.infer<typeof CronTaskBindingData>;

const givenTemplate = strictRecord({
  input: maybeText.describe("Task instruction sent to the Agent when the task runs. Filled by the model."),
  requestedSkills: z
    .array(oneOf([nonBlankText, RequestedSkill]))
    .nullish()
    .describe(
      "Optional skills to preload, as skill id strings or {id, skillId, order}; order starts at 1 and must be contiguous. Filled by the model when needed; otherwise the session's skills are inherited.",
    ),
  references: z
    .array(oneOf([nonBlankText, ChatReference]))
    .nullish()
    .describe("Client-injected attachments and link references. The model must not set them."),
  data: CronTaskBindingData.optional().describe(
    "Client-injected binding data (project/context). The model must not set it.",
  ),
});
type GivenTemplate = z.infer<typeof givenTemplate>;

/** What a scheduled task sends each time it runs. Skills and references given as bare texts come out as records. */
export const CronTaskRequestTemplate = withRules(givenTemplate, givenOrderIsContinuous, hasContent).transform(
  ({ input, requestedSkills, references, data }) => ({
    input: input ?? "",
    ...(requestedSkills?.length ? { requestedSkills: requestedSkills.map(toSkillRecord) } : {}),
    ...(references?.length ? { references: references.map(toReferenceRecord) } : {}),
    ...(data ? { data } : {}),
  }),
);
export type CronTaskRequestTemplate = z.infer<typeof CronTaskRequestTemplate>;

export type StoredCronTaskRequestTemplate = GivenTemplate & Record<string, unknown>;
/** For reading a template back. One stored under older or newer rules must still open, so nothing in it is checked. */
export const StoredCronTaskRequestTemplate = anyFields as Check<StoredCronTaskRequestTemplate>;

const CONVERTED_SKILL_ID = "legacy-skill-";

/**
 * The bridge converts a template, and the agent checks it again. A skill that was a bare text has its place as its order
 * by then, which another may have too, so it counts no more than before.
 */
function givenOrderIsContinuous({ requestedSkills }: GivenTemplate, report: ReportIssue): void {
  const given = requestedSkills?.filter((skill) => typeof skill === "object" && !isConverted(skill));
  skillOrderIsContinuous({ requestedSkills: given }, report);
}

const isConverted = ({ id, skillId, order }: RequestedSkill) => id === `${CONVERTED_SKILL_ID}${order}:${skillId}`;

function hasContent({ input, requestedSkills, references, data }: GivenTemplate, report: ReportIssue): void {
  if (input?.trim() || requestedSkills?.length || references?.length || data?.context?.files?.length) return;
  report(["input"], "requestTemplate must include input, requestedSkills, references, or data.context.files");
}

function toSkillRecord(skill: string | RequestedSkill, index: number): RequestedSkill {
  const order = index + 1;
  return typeof skill === "string" ? { id: `${CONVERTED_SKILL_ID}${order}:${skill}`, skillId: skill, order } : skill;
}

function toReferenceRecord(reference: string | ChatReference): ChatReference {
  return typeof reference === "string"
    ? { kind: "other", title: reference, locatorType: "opaque", locator: reference }
    : reference;
}
