/*
 * Plays the model's part where the user has to decide something: questions, approvals and plans. A
 * scenario gets the scene and returns the chunks of the next answer. Those that call tools are
 * played twice and tell the steps apart by the results: with none they make their calls, and with
 * some they word the outcome. The two plan scenarios need one step and go by the plan in the input
 * instead. Nothing is kept between steps, so the sample data is built again each time.
 */
import { check, openRecord, WaitingAnswer, WaitingCard, z } from "@korvane/protocol";
import { startOf } from "../ground/model/messageText.ts";
import type { InBothLanguages } from "./inBothLanguages.ts";
import { samplePriceChanges, UPDATE_LISTING_PRICES } from "./listingPrices.ts";
import { UPDATE_CAMPAIGN } from "./playedServiceTools.ts";
import { answer, call, remark, type Scenario, think } from "./Scene.ts";

const Answered = openRecord({ data: openRecord({ cards: z.array(WaitingCard), answers: z.array(WaitingAnswer) }) });

export const ask: Scenario = ({ results: [result], say }) => {
  if (!result) {
    return [
      remark(say("I need three things from you first.", "我需要先确认三件事。")),
      call("request_user_waiting", { cards: questions(say) }),
    ];
  }
  // Output of another shape leaves both lists empty, and the answer then consists of its first
  // sentence.
  const output = check(Answered, result.output);
  const { cards = [], answers = [] } = output.ok ? output.value.data : {};
  const lines = cards.map(({ id, title, options }) => {
    // Answers are matched to cards by id, not by position, so a card without an answer still gets
    // its line.
    const given = answers.find(({ cardId }) => cardId === id);
    // Filtering the card's own options keeps the labels in the order shown, whatever order they
    // were chosen in, and drops ids that the card doesn't have.
    const chosen = (options ?? []).filter((option) => given?.selectedOptionIds?.includes(option.id));
    // Free text comes after the labels, and empty text is dropped so that it leaves no stray
    // comma. "week" with the text "from Monday" reads "Last 7 days, from Monday".
    const words = [...chosen.map(({ label }) => label), given?.freeText ?? ""].filter(Boolean).join(say(", ", "、"));
    return `- ${title} **${words || say("Skipped", "已跳过")}**`;
  });
  return [answer(`${say("Thank you. I'll go with this:", "好的，我会按以下内容处理：")}\n\n${lines.join("\n")}`)];
};

/**
 * The ids are what the answers refer to, so they are the same in both languages. The last card has
 * no options and can be answered in free text alone, which is why the reader above allows for
 * missing options.
 */
function questions(say: InBothLanguages) {
  const option = (id: string, english: string, chinese: string) => ({ id, label: say(english, chinese) });
  return [
    {
      id: "period",
      title: say("Which period should the report cover?", "报告统计哪个时间段？"),
      selectionMode: "single",
      options: [
        { ...option("week", "Last 7 days", "近 7 天"), isRecommended: true },
        option("month", "Last 30 days", "近 30 天"),
        option("quarter", "Last 90 days", "近 90 天"),
      ],
    },
    {
      id: "figures",
      title: say("Which figures matter to you?", "你关注哪些指标？"),
      selectionMode: "multiple",
      options: [
        option("sales", "Sales", "销售额"),
        option("ads", "Ad spend", "广告花费"),
        option("stock", "Stock", "库存"),
      ],
    },
    { id: "notes", title: say("Is there anything else I should know?", "还有什么需要我注意的吗？") },
  ];
}

/**
 * The second word of the request decides. "Approve listings" leads to the prices, while "Approve
 * new ad budgets with me." leads to the budgets, as does anything else.
 */
export const approve: Scenario = (scene) =>
  (/^\S+\s+listings\b/i.test(scene.request) ? changePrices : changeBudgets)(scene);

const PricesChanged = openRecord({ data: openRecord({ changed: z.number() }) });

const changePrices: Scenario = ({ results: [result], say }) => {
  const listings = samplePriceChanges(say);
  if (!result) {
    return [
      remark(say("I would lower these prices by 10%.", "建议将这些商品降价 10%。")),
      call("tool_action", { toolName: UPDATE_LISTING_PRICES, arguments: { listings } }),
    ];
  }
  const output = check(PricesChanged, result.output);
  // A result without a count, such as that of a failed call, is told as 0 changed prices.
  const changed = output.ok ? output.value.data.changed : 0;
  return [
    answer(
      say(`I changed ${changed} of ${listings.length} prices.`, `${listings.length} 个价格中已修改 ${changed} 个。`),
    ),
  ];
};

const changeBudgets: Scenario = ({ results, say }) => {
  const changeBudget = (campaignName: string, oldBudget: string, newBudget: string) =>
    call("tool_action", { toolName: UPDATE_CAMPAIGN, arguments: { campaignName, oldBudget, newBudget } });
  // Both calls go out in one step, so that they can be decided together. The next step finds one
  // result for each.
  if (results.length === 0) {
    return [
      remark(say("Two campaigns spend their budgets by noon.", "有两个广告活动的预算到中午就花完了。")),
      changeBudget(say("Steel flasks", "不锈钢保温杯"), "25.00", "35.00"),
      changeBudget(say("Garden hoses", "花园水管"), "40.00", "55.00"),
    ];
  }
  const changed = results.filter(({ ok }) => ok).length;
  return [
    answer(
      say(`I changed ${changed} of ${results.length} budgets.`, `${results.length} 个预算中已修改 ${changed} 个。`),
    ),
  ];
};

export const proposePlan: Scenario = ({ input, request, say }) => {
  const steps = say(
    "# Prepare the autumn sale\n\n1. Pick the twenty best sellers of last autumn.\n2. Check their stock and reorder.\n3. Lower their prices by 10% for one week.",
    "# 准备秋季促销\n\n1. 选出去年秋季最热销的二十款商品。\n2. 核对库存并补货。\n3. 将这些商品降价 10%，为期一周。",
  );
  // A plan that exists is kept, and the new request is added below it. Only null, meaning that
  // there is no plan yet, brings the sample steps.
  const plan = input.plan === null ? steps : `${input.plan.trim()}\n\n${say("Also: ", "补充：")}${request}`;
  return [
    think(say("This needs a plan before anything is changed.", "动手之前，这件事需要先有个计划。")),
    answer(`${say("Here is my plan.", "这是我的计划。")}\n\n<proposed_plan>\n${plan}\n</proposed_plan>`),
  ];
};

/**
 * Changes nothing: it reports the plan as done by quoting its title and its steps.
 */
export const carryOutPlan: Scenario = ({ input, say }) => {
  // The title is the first line without its leading number signs, handed to startOf with a limit
  // of 80. Without a plan it is made from an empty text.
  const title = startOf(input.plan?.trim().split("\n")[0]?.replace(/^#+/, "") ?? "", 80);
  // Keeps the lines that start with a number or a bullet, such as "1. Pick the twenty best sellers
  // of last autumn.", and leaves out headings and prose. A plan without such lines gives an empty
  // list, and the trim below then removes the blank lines after the sentence.
  const steps = input.plan?.match(/^\s*(\d+[.)]|[-*+]) .+/gm) ?? [];
  const done = say(`I have worked through the plan “${title}”.`, `我已按计划“${title}”执行完毕。`);
  return [answer(`${done}\n\n${steps.join("\n")}`.trim())];
};
