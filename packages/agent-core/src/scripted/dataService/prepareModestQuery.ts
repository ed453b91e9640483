import type { Database } from "@korvane/db";

const LONGEST_QUERY = 2_000;
/** None of them makes a long text out of a short one, as `replace`, `printf` or `zeroblob` would. */
const FUNCTIONS =
  `abs avg ceil count date datetime floor instr julianday length like lower max min nullif round strftime
  substr substring sum total trim upper`.split(/\s+/);
const ONE_READING = "A query may read one table once: no joins, unions, windows or subqueries.";

/** SQLite can't be interrupted here, so a query that could hold up the agent or fill its memory is refused unrun. */
export function prepareModestQuery(database: Database, sql: string) {
  // The text comes first: some pragmas act when they are prepared, and nested subqueries can take hours to prepare.
  if (!/^\s*select\b/i.test(sql)) throw new Error("Only a SELECT can be run.");
  if (sql.length > LONGEST_QUERY) throw new Error(`A query may have at most ${LONGEST_QUERY} characters.`);
  if (sql.split(/select|values/i).length > 2) throw new Error(ONE_READING);
  const query = database.prepare<[], Record<string, unknown>>(sql);

  const plan = database.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all();
  const readings = plan.filter(({ detail }) => /^(?:SCAN|SEARCH) /.test(detail));
  if (readings.length > 1 || readings[0]?.detail.includes("VIRTUAL TABLE")) throw new Error(ONE_READING);
  const refused = functionsIn(database, sql).find((name) => !FUNCTIONS.includes(name));
  if (refused) throw new Error(`${refused} is not available. These are: ${FUNCTIONS.join(", ")}.`);
  return query;
}

/** From the compiled program, where no quoting or comment hides a name. */
function functionsIn(database: Database, sql: string): string[] {
  const program = database.prepare<[], { opcode: string; p4: string }>(`EXPLAIN ${sql}`).all();
  return program.flatMap(({ opcode, p4: signature }) => {
    if (opcode === "Concat") return "||";
    return ["Function", "PureFunc", "AggStep"].includes(opcode) ? signature.replace(/\(.*/, "") : [];
  });
}
