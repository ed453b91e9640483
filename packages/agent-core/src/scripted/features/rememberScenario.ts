import { oneCall } from "../oneCall.ts";

export const remember = oneCall("memory_save", ({ request }) => ({
  content: request.replace(/^\s*remember\s*/i, "") || request,
}));
