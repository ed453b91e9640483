/**
 * Finds a MIME type for a file name by looking up what follows its last dot, in any letter case,
 * and gives null where the table has no entry. The table is unfolded once, when the module loads,
 * so a lookup is a single `Map` read.
 */
const OFFICE = "application/vnd.openxmlformats-officedocument";

/**
 * A key may list several extensions with a space between them; each becomes an entry of its own,
 * so "yaml yml" gives two. Write them in lower case, as the lookup lowers the name first.
 */
const MIME_TYPES = new Map(
  Object.entries({
    "ts tsx": "text/typescript",
    "js jsx mjs cjs": "text/javascript",
    py: "text/x-python",
    go: "text/x-go",
    rs: "text/x-rust",
    java: "text/x-java",
    kt: "text/x-kotlin",
    swift: "text/x-swift",
    "c h": "text/x-c",
    cpp: "text/x-c++",
    cs: "text/x-csharp",
    rb: "text/x-ruby",
    php: "text/x-php",
    "sh bash zsh": "text/x-sh",
    md: "text/markdown",
    txt: "text/plain",
    csv: "text/csv",
    json: "application/json",
    "yaml yml": "text/yaml",
    toml: "application/toml",
    xml: "application/xml",
    html: "text/html",
    css: "text/css",
    scss: "text/x-scss",
    sql: "text/x-sql",
    pdf: "application/pdf",
    png: "image/png",
    "jpg jpeg": "image/jpeg",
    gif: "image/gif",
    webp: "image/webp",
    svg: "image/svg+xml",
    ipynb: "application/x-ipynb+json",
    xlsx: `${OFFICE}.spreadsheetml.sheet`,
    xls: "application/vnd.ms-excel",
    docx: `${OFFICE}.wordprocessingml.document`,
    pptx: `${OFFICE}.presentationml.presentation`,
  }).flatMap(([extensions, mimeType]) => extensions.split(" ").map((extension) => [extension, mimeType] as const)),
);

/**
 * Without a dot, `lastIndexOf` gives -1 and the whole name is looked up: "Makefile" gives null,
 * but a file called just "go" gives "text/x-go".
 */
export function getProjectFileMimeType(name: string): string | null {
  return MIME_TYPES.get(name.slice(name.lastIndexOf(".") + 1).toLowerCase()) ?? null;
}
