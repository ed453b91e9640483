import { anyFields, nonBlankText, openRecord, z } from "@korvane/protocol";
import { json, NO_CONTENT } from "../http/answers.ts";
import { type Call, forMember, type MemberCall, type Service } from "../http/routing.ts";
import { lookUp } from "../World.ts";

const UPLOAD_TOKEN_MS = 3_600_000;

const TurnFeedback = openRecord({
  feedback_id: z.uuid(),
  company_id: nonBlankText,
  company_name: nonBlankText,
  account_id: nonBlankText,
  display_name: nonBlankText,
  session_id: nonBlankText,
  turn_id: nonBlankText,
  value: z.enum(["up", "down", "unrated"]),
  tags: z.array(nonBlankText),
  reason: nonBlankText.nullable(),
  feedback_surface: z.enum(["turn_end", "error_card"]),
  terminal_status: z.enum(["completed", "failed", "interrupted"]),
  error_code: nonBlankText.nullable(),
});

export const businessService: Service = {
  name: "business",
  host: "api",
  routes: {
    "POST /business/api/v1/client-error-logs": takeLogBatch,
    "POST /business/api/v1/turn-feedbacks": forMember(takeTurnFeedback),
    "GET /business/api/v1/task-templates": forMember((call) =>
      json({ success: true, data: taskSuggestionsOf(call)?.templates ?? [] }),
    ),
    "GET /business/api/v1/task-guide-prompts": forMember((call) =>
      json({ success: true, data: taskSuggestionsOf(call)?.guidePrompts ?? [] }),
    ),
    "GET /business/oss-sts-token": forMember(issueUploadCredentials),
  },
};

const taskSuggestionsOf = ({ world, member }: MemberCall) => lookUp(world.state.taskSuggestions, member.company);

function takeLogBatch({ request }: Call) {
  request.requireHeader("X-Korvane-Client-Key");
  request.requireHeader("Content-Encoding", "gzip");
  request.requireBody(openRecord({ entries: z.array(anyFields) }));
  return NO_CONTENT;
}

function takeTurnFeedback({ world, request }: MemberCall) {
  const { feedback_id } = request.requireBody(TurnFeedback);
  const knownId = lookUp(world.state.turnFeedbackIds, feedback_id);
  const id = knownId ?? world.nextId("f");
  world.state.turnFeedbackIds[feedback_id] = id;
  return json({ success: true, data: { id, created: !knownId, sync_status: "pending" } });
}

function issueUploadCredentials({ world }: MemberCall) {
  const securityToken = world.nextSecret("st");
  const expiresAt = world.now() + UPLOAD_TOKEN_MS;
  world.state.uploadTokens[securityToken] = { expiresAt };
  const expiration = new Date(expiresAt).toISOString();
  return json({ success: true, data: { accessKeyId: "local", accessKeySecret: "local", securityToken, expiration } });
}
