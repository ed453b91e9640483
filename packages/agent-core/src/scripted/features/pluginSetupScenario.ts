/*
 * Plays the setup of the plugin that belongs to the scene's skill. It starts the setup, passes the
 * question from that result on to the user, finishes the setup after the answer and reports the
 * outcome. Which step comes next depends only on the last tool result and its shape, so nothing is
 * kept between passes.
 */
import { check, openRecord, z } from "@korvane/protocol";
import { PLUGIN_CATALOG } from "../../features/plugins/pluginCatalog.ts";
import { answer, call, remark, type Scenario, type Scene, think } from "../Scene.ts";

const Started = openRecord({
  data: openRecord({ version: z.string(), question: z.record(z.string(), z.unknown()) }),
});
const Finished = openRecord({ data: openRecord({ state: z.string(), userName: z.string().optional() }) });

export const pluginSetup: Scenario = (scene) => {
  const { skillId, results, say } = scene;
  const plugin = PLUGIN_CATALOG.find(({ setupSkill }) => setupSkill === skillId);
  if (!plugin) return [answer(say("There is no plugin for this skill.", "这个技能没有对应的插件。"))];
  const name = say(plugin.displayName.english, plugin.displayName.chinese);
  const step = (step: string) => call("plugin_setup", { plugin: plugin.name, step });
  const last = results.at(-1);
  if (!last) {
    return [
      think(say("The plugin's state tells what it needs.", "插件的当前状态决定了需要做什么。")),
      remark(say(`I'll get the ${name} plugin ready.`, `我来准备${name}插件。`)),
      step("start"),
    ];
  }
  // Any failed step ends the setup, a failed question included.
  if (!last.ok) {
    return [answer(say(`I couldn't set up ${name}. ${last.errorText}`, `${name}插件设置失败。${last.errorText}`))];
  }
  // A start that needs authorization carries a question. A result with a state is final, whether
  // it comes from "start" or from "finish". A successful output with neither shape is taken for
  // the user's answer and leads to "finish".
  const started = check(Started, last.output);
  if (!started.ok) {
    const finished = check(Finished, last.output);
    return finished.ok ? [answer(outcomeOf(scene, name, finished.value.data))] : [step("finish")];
  }
  const { version, question } = started.value.data;
  return [
    remark(
      say(`Version ${version} is in place. Now I need your authorization.`, `${version} 版已就绪，现在需要你的授权。`),
    ),
    call("request_user_waiting", question),
  ];
};

function outcomeOf({ say }: Scene, name: string, { state, userName }: z.infer<typeof Finished>["data"]): string {
  // The last text below leaves this out, since "updated" has returned by then.
  const update = state === "updated" ? say("The plugin is up to date. ", "插件已更新到最新版本。") : "";
  if (userName) {
    return say(
      `${update}${name} is connected as **${userName}**. Type / to find its skills. _This is a sample account._`,
      `${update}${name}已连接，账号为 **${userName}**。输入 / 即可找到它的技能。_此为示例账号。_`,
    );
  }
  // Without a user name no new authorization took place, so these two states mean that the earlier
  // one still holds.
  if (state === "installed" || state === "updated") {
    return say(
      `${update}${name} stays connected with your earlier authorization.`,
      `${update}${name}将继续使用之前的授权。`,
    );
  }
  return say(
    `Without your authorization ${name} isn't connected. You can try again from the plugin's page.`,
    `未获得授权，${name}尚未连接。你可以在插件页面重试。`,
  );
}
