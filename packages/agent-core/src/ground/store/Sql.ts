import type { Database, Statement } from "@korvane/db";

/** Runs statements on one database, preparing each only once. */
export class Sql {
  readonly #prepared = new Map<string, Statement>();

  constructor(private readonly database: Database) {}

  /** The number of rows that changed. */
  run(sql: string, ...values: unknown[]): number {
    return this.#statement(sql).run(...values).changes;
  }

  first<Row>(sql: string, ...values: unknown[]): Row | undefined {
    return this.#statement(sql).get(...values) as Row | undefined;
  }

  all<Row>(sql: string, ...values: unknown[]): Row[] {
    return this.#statement(sql).all(...values) as Row[];
  }

  /** For a statement that selects one number. */
  count(sql: string, ...values: unknown[]): number {
    return Number(Object.values(this.first<object>(sql, ...values) ?? {})[0] ?? 0);
  }

  atomically<Result>(work: () => Result): Result {
    return this.database.transaction(work)();
  }

  #statement(sql: string): Statement {
    const statement = this.#prepared.get(sql) ?? this.database.prepare(sql);
    this.#prepared.set(sql, statement);
    return statement;
  }
}
