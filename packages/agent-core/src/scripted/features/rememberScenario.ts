/*
 * Plays saving one memory: it takes the content from the request, saves it with memory_save and
 * then confirms or explains the failure.
 */
import { LONGEST_MEMORY } from "../../features/memory/memoryFeature.ts";
import { answer, call, type Scenario, think } from "../Scene.ts";

const OPENING = /^\s*remember\b(?:\s+that\b)?[\s:,.!：，。！]*/i;
/**
 * The word boundaries apply to the English words only; the Chinese ones match anywhere in the
 * content.
 */
const WISH = /\b(?:prefer|always|never)\b|喜欢|偏好|总是|以后/i;

export const remember: Scenario = ({ input, request, results: [result], say }) => {
  const sample = say("The weekly sales report is due every Monday.", "每周一需要提交销售周报。");
  const content = request.replace(OPENING, "").trim() || sample;
  if (result?.ok) {
    return [
      answer(
        say(
          `I'll remember: “${content}”\n\nYou can look through and delete my memories in the settings.`,
          `我记住了：“${content}”\n\n你可以在设置中查看和删除我的记忆。`,
        ),
      ),
    ];
  }
  if (result) return [answer(say(`I couldn't save that. ${result.errorText}`, `没能保存。${result.errorText}`))];
  // Checked before the call, because the tool is missing from the turn when memory is off.
  if (!input.tools.some(({ name }) => name === "memory_save")) {
    return [answer(say("Agent memory is switched off, so I saved nothing.", "记忆功能已关闭，所以我没有保存。"))];
  }
  if (content.length > LONGEST_MEMORY) {
    return [answer(say("That's too long for one memory. What is the gist?", "这条内容太长了，可以概括一下要点吗？"))];
  }
  return [
    think(say("This will matter in later sessions too.", "这一点在以后的会话里也用得上。")),
    call("memory_save", { content, type: WISH.test(content) ? "preference" : "fact" }),
  ];
};
