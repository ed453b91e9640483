// Writes a page that lists every text in English and Chinese side by side, for proofreading.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { root } from "./project.mjs";
import { readNamespaces, readTopics } from "./textFiles.mjs";

const STYLE = `
  body { font: 14px/1.5 system-ui, sans-serif; margin: 2rem auto; max-width: 80rem; padding: 0 1rem }
  nav { display: flex; flex-wrap: wrap; gap: 0.25rem 1rem }
  table { border-collapse: collapse; table-layout: fixed; width: 100% }
  th, td { border-top: 1px solid #ddd; overflow-wrap: anywhere; padding: 0.25rem 0.5rem; vertical-align: top }
  th { color: #666; font: 12px/21px monospace; text-align: left; width: 24% }
  td { white-space: pre-wrap }
  td:empty { background: #f4f4f4 }
  mark { background: #e6efff; border-radius: 3px }`;

const files = [...readNamespaces(), ...readTopics().map((topic) => ({ ...topic, name: `more/${topic.name}` }))];
const page = join(root, ".scratch/texts.html");

mkdirSync(dirname(page), { recursive: true });
writeFileSync(
  page,
  `<!doctype html><html lang="en"><meta charset="utf-8"><title>Korvane texts</title><style>${STYLE}</style>
<nav>${files.map(({ name }) => `<a href="#${name}">${name}</a>`).join("")}</nav>
${files.map(toSection).join("\n")}`,
);
console.log(page);

/** @param {import("./textFiles.mjs").TextFile} file */
function toSection({ name, english, chinese }) {
  const rows = Object.keys({ ...english, ...chinese }).map(
    (key) => `<tr><th>${key}</th><td>${toHtml(english[key])}</td><td lang="zh-CN">${toHtml(chinese[key])}</td></tr>`,
  );
  return `<h2 id="${name}">${name}</h2>\n<table>\n${rows.join("\n")}\n</table>`;
}

function toHtml(text = "") {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replace(/\{\{\w+\}\}/g, "<mark>$&</mark>");
}
