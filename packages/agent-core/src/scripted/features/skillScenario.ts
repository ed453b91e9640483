import { oneCall } from "../oneCall.ts";

export const skill = oneCall("skill", () => ({ action: "create", name: "weekly-review" }));
