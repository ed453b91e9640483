import { oneCall } from "../oneCall.ts";

export const cron = oneCall("cron", ({ say }) => ({
  action: "create",
  name: say("Morning report", "每日晨报"),
  cron: "0 9 * * *",
}));
