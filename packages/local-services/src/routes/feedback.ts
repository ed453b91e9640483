/*
 * Takes a member's feedback, checks its key header and its shape, and answers without content.
 * Nothing is written to the state.
 */
import { nonBlankText, openRecord, z } from "@korvane/protocol";
import { NO_CONTENT } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";

/**
 * An attachment is described here, not carried: bytes is its size as a number, at most 10,485,760.
 */
const Attachment = openRecord({
  name: nonBlankText,
  type: z.enum(["image/jpeg", "image/png", "image/gif"]),
  bytes: z.number().max(10 * 1024 * 1024),
});

const Feedback = openRecord({
  name: nonBlankText.max(200),
  description: nonBlankText,
  user_sentiment: z.enum(["满意", "中立", "不满意"]),
  feedback_id: nonBlankText,
  feedback_platform: nonBlankText,
  attachments: z.array(Attachment).max(3).optional(),
});

/** What was sent is found in the record of calls. */
export const feedbackService: Service = {
  name: "feedback",
  host: "api",
  routes: { "POST /gateway/feishu/api/v1/quorell/feedbacks": forMember(takeFeedback) },
};

function takeFeedback({ request }: MemberCall) {
  request.requireHeader("X-API-Key");
  // The parsed body isn't needed. The call is there to refuse feedback that doesn't fit the
  // schema.
  request.requireBody(Feedback);
  return NO_CONTENT;
}
