export const SKILL_DOCUMENT = "SKILL.md";

const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n(.*?)^---[ \t]*(?:\r?\n|$)/ms;

/** A SKILL.md. A JSON string is also a YAML one, so no name or description can break out of its line. */
export function skillDocument(name: string, description: string, body: string): string {
  return `---\nname: ${JSON.stringify(name)}\ndescription: ${JSON.stringify(description)}\n---\n\n${body.trim()}\n`;
}

export function descriptionOf(document: string): string {
  const value = fieldPattern("description").exec(split(document).frontMatter)?.[1] ?? "";
  const text = value
    .replace(/^\s*[|>][+-]?[ \t]*\r?\n/, "")
    .replace(/\s*\n\s*/g, " ")
    .trim();
  if (/^'.*'$/.test(text)) return text.slice(1, -1).replaceAll("''", "'");
  if (!/^".*"$/.test(text)) return text;
  try {
    return JSON.parse(text);
  } catch {
    // Written by hand, with an escape that JSON doesn't have.
    return text.slice(1, -1);
  }
}

/** Everything else in the document stays as it is. */
export function withName(document: string, name: string): string {
  const { frontMatter, body } = split(document);
  if (fieldPattern("name").exec(frontMatter)?.[1]?.trim() === name) return document;
  return `---\nname: ${JSON.stringify(name)}\n${frontMatter.replace(fieldPattern("name"), "")}---\n${body}`;
}

/** A field's line, and the indented or empty lines that continue it. */
const fieldPattern = (field: string) => new RegExp(`^${field}:([^\\n]*\\n(?:[ \\t][^\\n]*\\n|\\r?\\n)*)`, "m");

function split(document: string) {
  const match = FRONT_MATTER.exec(document);
  if (match?.index !== 0) return { frontMatter: "", body: document };
  return { frontMatter: match[1] ?? "", body: document.slice(match[0].length) };
}
