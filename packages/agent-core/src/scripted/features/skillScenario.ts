/*
 * Plays work on skills in three ways: editing a personal one, using one by name, or creating a
 * weekly review. The request and the skill catalog pick the way again on each pass, and the number
 * and content of the results tell how far it has come. Editing is tried before using, and creating
 * is what remains.
 */
import { check, checked, openRecord, PERSONAL_SOURCE, type ToolResultPart, WaitingAnswer, z } from "@korvane/protocol";
import { skillDocument } from "../../features/skills/skillDocument.ts";
import { answer, call, remark, type Scenario, type Scene } from "../Scene.ts";

const CREATOR = "skill-creator";

const Loaded = openRecord({ data: openRecord({ name: z.string(), description: z.string(), content: z.string() }) });
const Answered = openRecord({ data: openRecord({ answers: z.array(WaitingAnswer) }) });

/** Writes a personal skill. "skill NAME" uses that skill instead, and a personal one named as "/NAME" is edited. */
export const skill: Scenario = (scene) => {
  const { input, request, results, say } = scene;
  // Looks at all results, not only the last, so one failure ends the scenario whichever way it was
  // going.
  const failed = results.find(({ ok }) => !ok);
  if (failed) return [answer(say(`I couldn't do that. ${failed.errorText}`, `这件事没能办成。${failed.errorText}`))];
  const [firstLine = ""] = request.trim().split("\n");
  // The bracket after the name marks its end: "/weekly (" names the skill "weekly", while
  // "/weekly-review (" doesn't. Only the first line is searched.
  const toEdit = input.skillCatalog.find(
    ({ name, source }) =>
      source === PERSONAL_SOURCE && [" (", "（"].some((next) => firstLine.includes(`/${name}${next}`)),
  );
  if (toEdit) return edit(toEdit.name, scene);
  // The second word of the first line is the name, as in "skill weekly-review". If the scene
  // already has a skill, this is passed over and a new one is written.
  const toUse = input.skillCatalog.find(({ name }) => name === firstLine.split(/\s+/)[1]);
  return toUse && !scene.skillId ? use(toUse.name, scene) : create(scene);
};

function use(name: string, { results: [result], say }: Scene) {
  if (!result) return [call("skill", { action: "use", name })];
  const { description } = loadedBy(result);
  return [
    answer(
      say(
        `I've loaded **/${name}**: ${description}\n\nWhich store shall I start with?`,
        `已加载 **/${name}**：${description}\n\n先从哪个店铺开始？`,
      ),
    ),
  ];
}

function create({ input, results, say }: Scene) {
  const last = results.at(-1);
  // The guide is loaded first only if the catalog has it and the turn doesn't. Otherwise writing
  // starts at once.
  const isGuideAtHand = input.skills.some(({ name }) => name === CREATOR);
  if (!last && !isGuideAtHand && input.skillCatalog.some(({ name }) => name === CREATOR)) {
    return [call("skill", { action: "use", name: CREATOR })];
  }
  const made = last && loadedBy(last).name;
  // Loading the guide and creating the skill return the same shape, so the name tells them apart.
  // The guide's own name means that the skill is still to be written.
  if (made && made !== CREATOR) {
    return [
      answer(
        say(
          `Your skill **/${made}** is ready. Type its name in any chat, or change it in the skill library.`,
          `技能 **/${made}** 已创建。在任意对话中输入它的名称即可使用，也可以在技能中心修改。`,
        ),
      ),
    ];
  }
  const description = say(
    "Reviews the last seven days of a store. Use it when the user asks how the week went.",
    "复盘店铺最近七天的经营情况。当用户询问本周表现时使用。",
  );
  const instructions = say(
    "# Weekly review\n\n1. Compare sales, ad spend and stock with the week before.\n2. Name the three largest changes, each with its likely cause.\n3. Fill in templates/report.md.",
    "# 每周复盘\n\n1. 对比销售额、广告花费和库存与上周的差异。\n2. 找出变化最大的三项，并说明可能的原因。\n3. 按 templates/report.md 输出报告。",
  );
  const report = say(
    "# Week in review\n\n## Figures\n\n## Largest changes\n\n## Next steps\n",
    "# 本周复盘\n\n## 关键数据\n\n## 主要变化\n\n## 下一步\n",
  );
  const name = "weekly-review";
  const content = skillDocument(name, description, instructions);
  return [
    remark(say("I'll write a skill for a store's weekly review.", "我来写一个店铺每周复盘的技能。")),
    call("skill", { action: "create", name, content, files: { "templates/report.md": report } }),
  ];
}

/** Loads the skill only after the answer, which may come days later. */
function edit(name: string, { results: [asked, current, saved], say }: Scene) {
  // The results are read by position: the user's answer, the loaded skill, then the saved edit.
  // Another call in between would shift them.
  if (!asked) {
    const cards = [
      { id: "change", title: say(`What should /${name} do differently?`, `你希望 /${name} 有什么变化？`) },
    ];
    return [call("request_user_waiting", { cards })];
  }
  if (saved) return [answer(say(`I've added that to **/${name}**.`, `已把这条要求加入 **/${name}**。`))];
  const answered = check(Answered, asked.output);
  // A failed check, a skipped question and blank text all give a falsy wish, which leaves the
  // skill unchanged.
  const wish = answered.ok && answered.value.data.answers[0]?.freeText?.trim();
  if (!wish) return [answer(say(`I've left **/${name}** as it is.`, `**/${name}** 保持不变。`))];
  if (!current) return [call("skill", { action: "use", name, source: PERSONAL_SOURCE })];
  // The edit sends the whole content, not just the addition. Trimming the end first puts exactly
  // one blank line before the wish.
  return [call("skill", { action: "edit", name, content: `${loadedBy(current).content.trimEnd()}\n\n${wish}\n` })];
}

const loadedBy = ({ output }: ToolResultPart) => checked(Loaded, output).data;
