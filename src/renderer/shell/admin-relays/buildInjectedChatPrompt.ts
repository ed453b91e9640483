/*
 * Builds the composer text from a prompt and its optional analysis context. Without a context the
 * prompt passes through unchanged; with one, the context follows the text as JSON in a tagged
 * block. A two-phase dashboard prompt that also has a background is split at the overview marker,
 * and the background goes between the halves. In that case the dataset lists are also replaced by
 * a shared catalog if that saves characters.
 */
import { check, nonEmptyText, z } from "@korvane/protocol";
import { translate } from "../../i18n/i18n.ts";
import type { AnalysisBackground, BiAnalysisContext } from "./BiAnalysisContext.ts";

interface InjectedChat {
  skillId: string;
  prompt: string;
  analysisContext?: BiAnalysisContext;
}

// The console writes these two in Chinese, whatever the user's language.
const TWO_PHASE_HEADING = "【BI 看板两阶段分析】\n";
const OVERVIEW_MARKER = "\n\n【模型生成的 BI 数据概览】\n";

const DatasetUrns = z.array(z.array(nonEmptyText).optional());

/** The composer's text for a chat that a console page opens. */
export function buildInjectedChatPrompt({ skillId, prompt, analysisContext: context }: InjectedChat): string {
  if (!context) return prompt;
  const background = context.board.analysisBackground;
  // -1 stands both for a missing heading and for a missing marker, so the one test `markerAt >= 0`
  // below covers the two.
  const markerAt = prompt.startsWith(TWO_PHASE_HEADING) ? prompt.indexOf(OVERVIEW_MARKER) : -1;
  const isTwoPhase = skillId === "bi-dashboard" && context.version === 2 && !context.selection && markerAt >= 0;
  if (!isTwoPhase || !background) return withContext([prompt], context);

  const compacted = compactDatasetCatalog(context);
  const paragraphs = [
    prompt.slice(0, markerAt),
    formatAnalysisBackground(background),
    `【${translate("biAnalysisCurrentOverview")}】\n${prompt.slice(markerAt + OVERVIEW_MARKER.length)}`,
  ];
  // The help text explains the references, so it goes in only beside a catalog.
  if (compacted.datasetCatalog) paragraphs.push(translate("biAnalysisDatasetCatalogHelp"));
  return withContext(paragraphs, compacted);
}

function withContext(paragraphs: string[], context: BiAnalysisContext): string {
  return [...paragraphs, `<bi_analysis_context>\n${JSON.stringify(context)}\n</bi_analysis_context>`].join("\n\n");
}

function formatAnalysisBackground(background: AnalysisBackground): string {
  const { businessGoal, targetRole, decisionQuestions, constraints = [] } = background;
  return [
    `【${translate("biAnalysisBackground")}】`,
    `${translate("biAnalysisBusinessGoal")}: ${businessGoal}`,
    ...(targetRole ? [`${translate("biAnalysisTargetRole")}: ${targetRole}`] : []),
    `${translate("biAnalysisDecisionQuestions")}:`,
    ...decisionQuestions.map((question, index) => `${index + 1}. ${question}`),
    ...(constraints.length > 0 ? [`${translate("biAnalysisConstraints")}:`] : []),
    ...constraints.map((constraint) => `- ${constraint}`),
  ].join("\n");
}

/** Names each dataset once and lets the modules point to it, where that makes the context shorter. */
function compactDatasetCatalog(context: BiAnalysisContext): BiAnalysisContext {
  const urns = check(
    DatasetUrns,
    context.modules.map(({ datasetUrns }) => datasetUrns),
  );
  // References that are already there point into their own catalog, and a new one would shift
  // their indexes. Such a context, like one whose lists fail the check, is kept as it is.
  if (!urns.ok || context.modules.some(({ datasetRefs }) => datasetRefs)) return context;

  const datasetCatalog = [...new Set(urns.value.flatMap((ofModule) => ofModule ?? []))];
  const modules = context.modules.map(({ datasetUrns: _, ...module }, index) => {
    // Modules with [a, b] and [b, c] give the catalog [a, b, c] and the references [0, 1] and [1,
    // 2]. An empty list stays an empty list, and a module without one gets no references.
    const datasetRefs = urns.value[index]?.map((urn) => datasetCatalog.indexOf(urn));
    return datasetRefs ? { ...module, datasetRefs } : module;
  });
  const compacted: BiAnalysisContext = { ...context, modules, representation: "dataset-catalog-v1", datasetCatalog };
  // Measured as JSON, since that is the form the prompt carries. On a tie the original stays.
  return JSON.stringify(compacted).length < JSON.stringify(context).length ? compacted : context;
}
