import { closeDatabase, createDatabase } from "@korvane/db";

const TEXT = "'(?:[^']|'')*'";
const UNIT = String.raw`(?:year|quarter|month|week|day|hour|minute|second)s?\b(?:\s+to\s+\w+)?`;
const TYPE = String.raw`(?:double\s+precision|character\s+varying|time(?:stamp)?\s+with(?:out)?\s+time\s+zone|\w+)`;

/** What warehouses take and our parser doesn't. The first group is what stays of it; texts, names and comments stay whole. */
const WAREHOUSE_FORMS = new RegExp(
  [
    String.raw`(${TEXT}|"[^"]*"|${"`[^`]*`"}|--.*|/\*[^]*?\*/)`,
    String.raw`\b(?:date|time|timestamp)\s*(?=')`,
    String.raw`\binterval\s*(?=${TEXT}(?!\s*${UNIT}))`,
    String.raw`\binterval\s*(${TEXT}|\b[\w.]+|\([^()]*\))\s*${UNIT}`,
    String.raw`(?<=\bextract\s*\(\s*)\w+\s+from\b`,
    String.raw`\bi(?=like\b)`,
    String.raw`::\s*${TYPE}(?:\s*\([\d\s,]*\))?(?:\[\])*`,
  ].join("|"),
  "gi",
);

/** Whether the text is one well-formed query that only reads. Its tables aren't known here, so names aren't checked. */
export function validateSql(sql: string): { valid: boolean; message?: string } {
  const plain = sql.replace(WAREHOUSE_FORMS, (_form, whole = "", amount = "") => whole + amount);
  const database = createDatabase(":memory:");
  try {
    // A view takes nothing but a query, and looks no name up. The statement is parsed and never run.
    database.prepare(`CREATE TEMP VIEW checked AS ${plain}`);
    return { valid: true };
  } catch (error) {
    return { valid: false, message: `One SELECT query is expected: ${error instanceof Error ? error.message : error}` };
  } finally {
    closeDatabase(database);
  }
}
