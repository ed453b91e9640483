import { BUILT_IN_SOURCE } from "@korvane/protocol";
import { currentLanguage } from "./i18n.ts";

interface SkillTexts {
  title: string;
  description: string;
}

const CHINESE: Partial<Record<string, SkillTexts>> = {
  "bi-dashboard": {
    title: "分析看板",
    description: "创建或更新分析看板。看板是一页数据，可在看板目录中打开和分享。",
  },
  "create-cron": {
    title: "定时任务",
    description: "创建或修改定时任务，由 Korvane 在设定的时间自动运行。",
  },
  "dingtalk-cli-setup-crossplatform": {
    title: "设置钉钉插件",
    description: "安装、更新或重新连接钉钉插件。",
  },
  "feishu-cli-setup-crossplatform": {
    title: "设置飞书插件",
    description: "安装、更新或重新连接飞书插件。",
  },
  "skill-creator": {
    title: "技能创建",
    description: "创建或修改个人技能。想把一种做法保留下来以后再用，或想修改自己的技能时使用。",
  },
};

/** What a Chinese window shows of a skill that comes with Korvane. In English its SKILL.md speaks for itself. */
export function builtInSkillTexts(name: string, source: string): SkillTexts | undefined {
  return source === BUILT_IN_SOURCE && currentLanguage() === "zh-CN" ? CHINESE[name] : undefined;
}
