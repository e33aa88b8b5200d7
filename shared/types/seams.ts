/** What code without a logger or a database of its own asks of the one it is given. */

export interface LoggerLike {
  info(message: string, context?: Record<string, unknown>): void;
  warn(message: string, context?: Record<string, unknown>): void;
  error(message: string, context?: Record<string, unknown>): void;
  debug(message: string, context?: Record<string, unknown>): void;
}

export interface RunResult {
  changes: number;
  lastInsertRowid: number | bigint;
}

export interface StatementLike<Params extends unknown[] = unknown[], Row = unknown> {
  get(...params: Params): Row | undefined;
  all(...params: Params): Row[];
  run(...params: Params): RunResult;
}

export interface DatabaseLike {
  /** The path of the file, or ":memory:". */
  readonly name: string;
  prepare<Params extends unknown[] = unknown[], Row = unknown>(sql: string): StatementLike<Params, Row>;
  /** Returns a function that runs `work` in a transaction; called inside another one it is a savepoint. */
  transaction<Args extends unknown[], Result>(
    work: (...args: Args) => Result,
  ): ((...args: Args) => Result) & { immediate: (...args: Args) => Result };
}
