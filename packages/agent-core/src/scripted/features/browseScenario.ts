import { oneCall } from "../oneCall.ts";

export const browse = oneCall("bm_navigate", () => ({ url: "about:blank" }));
