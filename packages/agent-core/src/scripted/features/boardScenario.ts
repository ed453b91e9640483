import { oneCall } from "../oneCall.ts";

export const board = oneCall("board_publish", ({ say }) => ({ name: say("Sales overview", "销售总览") }));
