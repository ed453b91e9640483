import type { ToolStatus } from "../../../runtime/tools/toolStatus.ts";

/**
 * A call's sentence in each status, with at most one placeholder in braces for its subject. Like the sentences that
 * the agent supplies in their place, they are Chinese in every language of the interface.
 */
export type ToolCopy = Readonly<Record<ToolStatus, string>>;

export function toolCopy(running: string, completed: string, failed: string, cancelled: string): ToolCopy {
  return { running, completed, failed, cancelled };
}

/** 正在读取文件 a.csv, 读取文件 a.csv失败. */
export function actionCopy(verb: string, subject?: string): ToolCopy {
  const action = subject ? `${verb} {${subject}}` : verb;
  return toolCopy(`正在${action}`, `已${action}`, `${action}失败`, `已取消${action}`);
}

/** For long subjects, so that the failure is read first: 打开网页失败 example.com/a. */
export function subjectLastCopy(verb: string, subject: string): ToolCopy {
  return withSubject(actionCopy(verb), subject);
}

export function withSubject({ running, completed, failed, cancelled }: ToolCopy, subject: string): ToolCopy {
  const ending = ` {${subject}}`;
  return toolCopy(running + ending, completed + ending, failed + ending, cancelled + ending);
}

export function splitAtPlaceholder(sentence: string): { before: string; after: string } | undefined {
  const placeholder = /\{[^}]+\}/.exec(sentence);
  if (!placeholder) return undefined;
  const { index, 0: found } = placeholder;
  return { before: sentence.slice(0, index), after: sentence.slice(index + found.length) };
}

export function hasChinese(text: string): boolean {
  return /[\u3400-\u9fff]/.test(text);
}
