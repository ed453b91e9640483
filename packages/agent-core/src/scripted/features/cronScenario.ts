/*
 * Turns a request into one call that creates a scheduled task, then reports how that went. The
 * words that called the scenario are stripped, the schedule is taken from the rest or from a
 * default, and what remains becomes the instruction. On the second step the result decides between
 * success, rejection and failure.
 */
import { check, openRecord, textOrNull, z } from "@korvane/protocol";
import { startOf } from "../../ground/model/messageText.ts";
import { answer, call, remark, type Scenario, type Scene, think } from "../Scene.ts";

const EVERY_MORNING = "0 9 * * *";
/**
 * Matches only with an hour given, and takes in the comma and spaces after it, so that nameFor can
 * cut the whole phrase off.
 */
const EVERY_DAY = /^(?:every |每天)(morning|evening|早上|晚上)(?: at)? ?(\d+)(?: ?点)?[,，]?\s*/i;
const EVERY_FEW_HOURS = /^(?:every |每隔? ?)(\d+) ?(?:hours|小时)[,，]?\s*/i;
/** What calls the scenario up without saying anything about the task. */
const OPENING = /^\s*(\/?(create-)?cron\b|create a scheduled task\b|创建定时任务)[\s:：.。]*/i;
/**
 * Five fields, of which the first three must start with a digit or an asterisk, so that ordinary
 * words aren't taken for a schedule.
 */
const SCHEDULE = /^[\d*]\S*\s+[\d*]\S*\s+[\d*]\S*\s+\S+\s+\S+/;

const Created = openRecord({
  data: openRecord({ task: openRecord({ name: z.string(), nextRun: textOrNull, timeZone: z.string() }) }),
});

/** "cron" makes a morning report. A schedule and an instruction may follow, as in "cron * * * * * ask". */
export const cron: Scenario = (scene) => {
  const { results, say } = scene;
  const [result] = results;
  if (!result) {
    return [
      think(say("The instruction has to make sense without this chat.", "任务指令要在没有这段对话时也能看懂。")),
      remark(say("I'll set this up as a scheduled task.", "我把这件事设为定时任务。")),
      call("cron", { action: "create", task: taskFor(scene) }),
    ];
  }
  const created = check(Created, result.output);
  if (!created.ok) {
    // A result that holds no task and no error text is taken as the user's refusal.
    if (!result.errorText)
      return [answer(say("I didn't create the task, since you rejected it.", "你已拒绝，定时任务没有创建。"))];
    return [answer(say(`I couldn't create the task. ${result.errorText}`, `定时任务没能创建。${result.errorText}`))];
  }
  const { name, nextRun, timeZone } = created.value.data.task;
  return [
    answer(
      say(
        `I created the task “**${name}**”. It first runs on ${nextRun} (${timeZone}) and repeats until you disable it under Scheduled tasks. Its results and questions will reach your inbox. Korvane has to be running for that.`,
        `已创建定时任务“**${name}**”，首次执行时间为 ${nextRun}（${timeZone}），之后会重复执行，可在“定时任务”中停用。结果和问题会发到你的收件箱。执行时 Korvane 需保持运行。`,
      ),
    ),
  ];
};

/** As the suggestions of the scheduled tasks page put it. */
function scheduleInWords(wish: string): string | undefined {
  const [, partOfDay, hour] = EVERY_DAY.exec(wish) ?? [];
  // The remainder by 12 lets both ways of telling time work: evening 8 and evening 20 each give "0
  // 20 * * *", and morning 8 gives "0 8 * * *".
  if (hour) return `0 ${(Number(hour) % 12) + (/evening|晚上/i.test(partOfDay ?? "") ? 12 : 0)} * * *`;
  const [, hours] = EVERY_FEW_HOURS.exec(wish) ?? [];
  return hours && `0 */${hours} * * *`;
}

/** What is done; when, the schedule tells. */
function nameFor(input: string): string {
  // "every morning at 8, check stock." is named "Check stock". An instruction that names no time,
  // or nothing but a time, is used as it is.
  const [when = ""] = EVERY_DAY.exec(input) ?? EVERY_FEW_HOURS.exec(input) ?? [];
  const deed = input.slice(when.length).replace(/[.。]$/, "");
  return startOf(when && deed ? deed.charAt(0).toUpperCase() + deed.slice(1) : input, 40);
}

function taskFor({ request, say }: Scene) {
  let wish = request;
  // Repeated because openings can follow one another, as in "/cron create a scheduled task: ...".
  // Each round removes at least one word, so the loop ends.
  while (OPENING.test(wish)) wish = wish.replace(OPENING, "");
  // A schedule in cron form wins over one in words, and nine every morning is the last resort.
  const cron = SCHEDULE.exec(wish)?.[0] ?? scheduleInWords(wish) ?? EVERY_MORNING;
  // Only the cron form is cut out. A time in words stays in the instruction, and nameFor drops it
  // from the name.
  const input = wish.replace(SCHEDULE, "").trim();
  // An instruction that called this scenario up again would make one more task at each run.
  if (input && !OPENING.test(input)) return { name: nameFor(input), cron, input };
  // The schedule is kept even when the instruction is missing or unusable: "cron 0 7 * * *" makes
  // a report at seven.
  return {
    name: say("Morning report", "每日晨报"),
    cron,
    input: say("Summarize yesterday's sales, stock and ad spend.", "汇总昨天的销售、库存和广告花费。"),
  };
}
