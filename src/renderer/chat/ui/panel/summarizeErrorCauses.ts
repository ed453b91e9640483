const MAX_CAUSES = 5;
const MAX_TEXT_LENGTH = 500;

/** What an error and its causes say, outermost first. The deepest is the summary. */
export function summarizeErrorCauses(error: unknown): { causes: string[]; summary: string } {
  const texts = new Set<string>();
  const visited = new Set<unknown>();
  for (let link = error; link && !visited.has(link) && texts.size < MAX_CAUSES; link = (link as Error).cause) {
    visited.add(link);
    const { message, name } = link as Partial<Error>;
    const text = [link, message, name].map((each) => (typeof each === "string" ? each.trim() : "")).find(Boolean);
    if (text) texts.add(text.slice(0, MAX_TEXT_LENGTH));
  }
  const causes = [...texts];
  return { causes, summary: causes.at(-1) ?? "" };
}
