import type { ChatTurnMode, DescribedModelOption, ModelOption, RecommendationItem } from "@korvane/protocol";
import { firstWordOf, startOf, textOf } from "../ground/model/messageText.ts";
import type { ModelChunk, ModelInput, Reading, TurnModel } from "../ground/model/TurnModel.ts";
import { type InBothLanguages, inLanguage } from "./inBothLanguages.ts";
import type { Scene } from "./Scene.ts";
import { scenarioFor } from "./scenarios.ts";

const TOOL_PAUSE_MS = 200;
const SUMMARY_PAUSE_MS = 3_000;

/** Stands in for a language model: the first word of the input, or a requested skill, picks what it says and calls. */
export class ScriptedModel implements TurnModel {
  constructor(
    private readonly pause: (ms: number, signal: AbortSignal) => Promise<void>,
    private readonly addresses: Scene["addresses"] = {},
  ) {}

  async catalog(): Promise<ModelOption[]> {
    const cost = (label: string) => ({
      modelCostLabel: label[0] + label.slice(1).toLowerCase(),
      modelCostLabelRaw: label,
    });
    return [
      modelOption("auto", "Auto", 1),
      { ...modelOption("korvane-swift", "Korvane Swift", 0.3), ...cost("LOW") },
      { ...modelOption("korvane-steady", "Korvane Steady", 1), ...cost("MEDIUM") },
      { ...modelOption("korvane-deep", "Korvane Deep", 2.5), ...cost("HIGH") },
      { ...modelOption("korvane-summit", "Korvane Summit", 5), ...cost("PREMIUM") },
      { ...modelOption("korvane-retired", "Korvane Classic", 1), availability: "unavailable" },
    ];
  }

  modeFor(request: string): ChatTurnMode {
    return firstWordOf(request) === "plan" ? "plan" : "default";
  }

  async *respond(input: ModelInput, signal: AbortSignal): AsyncIterable<ModelChunk> {
    const scene = { ...sceneOf(input), addresses: this.addresses };
    for (const chunk of scenarioFor(scene, firstWordOf(scene.request))(scene)) {
      if (chunk.kind === "tool") {
        await this.pause(TOOL_PAUSE_MS, signal);
        yield chunk;
        continue;
      }
      // Uneven like a real stream, yet the same every time: 3 to 8 characters every 20 to 40 ms.
      const characters = [...chunk.delta];
      for (let piece = 0; characters.length > 0; piece++) {
        await this.pause(20 + ((piece * 13) % 21), signal);
        yield { ...chunk, delta: characters.splice(0, 3 + ((piece * 5) % 6)).join("") };
      }
    }
  }

  async readingOf(): Promise<Reading> {
    return { tokens: 0, limit: 1, limitKnownFrom: "nothing" };
  }

  async summarize(_input: ModelInput, signal: AbortSignal): Promise<string> {
    await this.pause(SUMMARY_PAUSE_MS, signal);
    return "";
  }

  async title(input: ModelInput): Promise<string | null> {
    const { request, skillId } = sceneOf(input);
    const [firstSentence = ""] = (skillId ? request.replace(`/${skillId} `, "") : request)
      .trim()
      .split(/[\n。？！]|[.?!](?:\s|$)/);
    const title = startOf(firstSentence, 30);
    return title ? title.charAt(0).toUpperCase() + title.slice(1) : null;
  }

  async followUps(input: ModelInput): Promise<RecommendationItem[]> {
    const say = wordingOf(input);
    return [
      { prompt: say("Compare this with last month", "和上个月对比一下"), icon_key: "ChartLineUp" },
      { prompt: say("Which products need attention first?", "哪些商品需要优先关注？"), icon_key: "MagnifyingGlass" },
      { prompt: say("Turn this into a checklist", "整理成一份检查清单"), icon_key: "ListChecks" },
    ];
  }
}

function modelOption(modelRef: string, displayName: string, multiplier: number): DescribedModelOption {
  const capabilities = { text: true, image: multiplier >= 1, toolCalling: true };
  return { modelRef, displayName, multiplier, capabilities, availability: "available" };
}

export function sceneOf(input: ModelInput): Omit<Scene, "addresses"> {
  const start = input.messages.findLastIndex(({ role }) => role === "user");
  const asked = input.messages[start]?.parts.flatMap((part) => (part.type === "skill-ref" ? part.skillId : [])) ?? [];
  const parts = input.messages.slice(start + 1).flatMap((message) => message.parts);
  return {
    input,
    request: textOf(input.messages[start]),
    skillId: asked.find((skillId) => input.skills.some(({ name }) => name === skillId)),
    // The user's refusal leaves no reason to repeat.
    results: parts
      .filter((part) => part.type === "tool-result")
      .map((part) => (part.ok ? part : { errorText: "", ...part })),
    say: wordingOf(input),
  };
}

/** In the language that the user has chosen for answers, else in that of the interface. */
function wordingOf({ personalization: { language }, locale }: ModelInput): InBothLanguages {
  return inLanguage(language === "auto" ? locale : language === "zh" ? "zh-Hans" : "en");
}
