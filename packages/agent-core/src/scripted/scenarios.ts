/*
 * Chooses, for one scene, the scripted steps that stand in for a language model's turn.
 * `scenarioFor` picks a scenario by plan state, skill id or the given word; the scenario then
 * returns thoughts, remarks, tool calls or an answer, or throws a `ModelError`. Those written out
 * here keep no state between rounds: where progress matters, they read it from the number of
 * `results`, from `input.attempt` or from `input.requestKind`.
 */
import { startOf } from "../ground/model/messageText.ts";
import { ModelError } from "../ground/model/TurnModel.ts";
import { data } from "./dataService/dataScenario.ts";
import { approve, ask, carryOutPlan, proposePlan } from "./decisionScenarios.ts";
import { board } from "./features/boardScenario.ts";
import { browse } from "./features/browseScenario.ts";
import { cron } from "./features/cronScenario.ts";
import { mcp } from "./features/mcpScenario.ts";
import { pluginSetup } from "./features/pluginSetupScenario.ts";
import { remember } from "./features/rememberScenario.ts";
import { skill } from "./features/skillScenario.ts";
import { files } from "./filesScenario.ts";
import { oneCall } from "./oneCall.ts";
import { answer, call, remark, type Scenario, type Scene, think } from "./Scene.ts";

const plain: Scenario = ({ input, request, results, say }) => {
  const topic = startOf(request, 60) || say("the attachment", "附件");
  if (results.length === 0) {
    return [
      think(say("I should look up current figures before I answer.", "回答之前，我先查一下最新的数据。")),
      remark(say("Let me look that up.", "我先查一下。")),
      call("web_search", { query: topic }),
    ];
  }
  const found = say(
    `Here is what I found on “${topic}”:\n\n${FINDINGS.english}`,
    `关于“${topic}”，我查到这些：\n\n${FINDINGS.chinese}`,
  );
  // Only the first memory is quoted, even when several were recalled.
  const [recalled] = input.memories;
  if (!recalled) return [answer(found)];
  return [answer(`${found}\n\n${say(`I kept in mind: “${recalled.content}”`, `我参考了记忆：“${recalled.content}”`)}`)];
};

const FINDINGS = {
  english: `- **Sales** rose 12% over the last seven days, led by kitchenware.
- **Stock** of two best sellers lasts less than three weeks.
- **Ads** cost 18% of sales, two points less than last month.

I would reorder the two best sellers first. _These are sample figures: no language model is connected._`,
  chinese: `- **销售额**近七天上涨 12%，厨房用品增长最快。
- 两款热销商品的**库存**不足三周。
- **广告**花费占销售额的 18%，比上月低两个百分点。

建议先给这两款热销商品补货。_以上为示例数据：尚未连接语言模型。_`,
};

const agents: Scenario = ({ results, say }) => {
  if (results.length === 0) {
    return [
      remark(say("I'll split this between two sub-agents.", "我把这件事分给两个子智能体。")),
      call("spawn_agent", { description: say("Research competitors' prices", "调研竞品价格") }),
      call("spawn_agent", { description: say("Check the ad reports", "检查广告报表"), prompt: "fail" }),
    ];
  }
  // Failed results still count in the total: one success and one failure give “1 of 2 sub-agents
  // finished.”
  const done = results.filter(({ ok }) => ok).length;
  return [
    answer(
      say(
        `${done} of ${results.length} sub-agents finished.`,
        `${results.length} 个子智能体中有 ${done} 个完成了任务。`,
      ),
    ),
  ];
};

const todo: Scenario = ({ results: { length: done }, say }) => {
  const subjects = [
    say("Collect the orders", "汇总订单"),
    say("Check the stock", "核对库存"),
    say("Write the summary", "撰写总结"),
  ];
  // Strictly greater, because the list is sent once more with all three steps completed: calls go
  // out at 0, 1, 2 and 3 results, and the answer comes at 4.
  if (done > subjects.length) return [answer(say("All three steps are done.", "三个步骤都已完成。"))];
  // With one result, the first step is completed, the second in progress and the third pending;
  // with three, no step is in progress.
  const items = subjects.map((subject, index) => ({
    id: `todo-${index + 1}`,
    subject,
    status: index < done ? "completed" : index === done ? "in_progress" : "pending",
  }));
  // Undefined at zero results, as index -1 holds nothing, so the first list comes without a
  // remark.
  const finished = subjects[done - 1];
  return [
    ...(finished
      ? [remark(say(`${finished}: done, and nothing stood out.`, `${finished}：已完成，没有发现异常。`))]
      : []),
    call("todo_write", { goal: say("Weekly store review", "每周店铺复盘"), items }),
  ];
};

const fail: Scenario = ({ input, say }) => {
  if (input.requestKind === "regenerate") return [answer(say("This time it worked.", "这次成功了。"))];
  throw new ModelError(say("The model could not answer.", "模型未能作答。"), {
    code: "MODEL_REQUEST_FAILED",
    suggestion: say("Try again.", "请重试。"),
  });
};

const retry: Scenario = ({ input, say }) => {
  // The attempt number alone decides: the first one fails with an error marked `retryable`, and a
  // later one is answered.
  if (input.attempt > 1)
    return [answer(say("The model was busy, and has answered now.", "模型刚才繁忙，现在已恢复。"))];
  throw new ModelError(say("The model is busy.", "模型繁忙。"), { code: "MODEL_OVERLOADED", retryable: true });
};

const compact: Scenario = ({ input, say }) => {
  if (input.attempt > 1)
    return [answer(say("I condensed our conversation and can go on.", "我已压缩之前的对话，可以继续了。"))];
  throw new ModelError(say("The conversation is too long.", "对话过长。"), { code: "CONTEXT_OVERFLOW" });
};

/** A minute of text. */
const slow: Scenario = ({ say }) => {
  let text = "";
  for (let day = 1; text.length < 11_000; day++) {
    // Varies the count between 40 and 99 without chance, so the text is the same on each run: day
    // 1 gives 77, day 2 gives 54.
    const orders = 40 + ((day * 37) % 60);
    text += say(
      `Day ${day}: ${orders} orders came in, and all left the warehouse on time.\n\n`,
      `第 ${day} 天：共收到 ${orders} 个订单，全部按时发货。\n\n`,
    );
  }
  return [answer(text.trimEnd())];
};

const alert = oneCall("report_anomaly", ({ say }) => ({
  title: say("Ad spend has doubled", "广告花费翻倍"),
  description: say("One campaign spent twice its usual amount today.", "有一个广告活动今天的花费是平时的两倍。"),
}));

/**
 * Looked up as a `Map`, so a word such as “constructor” finds no inherited member and falls
 * through to `plain`.
 */
const BY_WORD = new Map(
  Object.entries({
    ask,
    approve,
    plan: proposePlan,
    files,
    data,
    agents,
    todo,
    fail,
    retry,
    compact,
    slow,
    alert,
    remember,
    cron,
    skill,
    board,
    browse,
    mcp,
  }),
);
const BY_SKILL = new Map(Object.entries({ "create-cron": cron, "skill-creator": skill, "bi-dashboard": board }));

export function scenarioFor({ input, skillId }: Scene, word: string): Scenario {
  if (input.mode === "plan") return proposePlan;
  if (input.plan !== null) return carryOutPlan;
  if (skillId?.endsWith("-cli-setup-crossplatform")) return pluginSetup;
  return BY_SKILL.get(skillId ?? "") ?? BY_WORD.get(word) ?? plain;
}
