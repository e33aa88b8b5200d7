export type ShellOpening =
  { kind: 'opened'; terminalId: string } | { kind: 'unknownRun' } | { kind: 'noWorktree' };

/**
 * The user's terminals, in panels and in runs alike; the id of a terminal panel is that of its terminal. What a
 * terminal prints is pushed on `halvoran:shell:<terminalId>`.
 */
export interface ShellOps {
  /** Opens a run's terminal, or one more of them. Terminal panels open when they are shown. */
  open(runId: string, additional: boolean): ShellOpening;
  has(terminalId: string): boolean;
  write(terminalId: string, data: string): void;
  resize(terminalId: string, cols: number, rows: number): void;
  /** What was printed so far. */
  backlog(terminalId: string): string;
  close(terminalId: string): void;
}

declare module '../context' {
  interface RpcContext {
    shellOps?: ShellOps;
  }
}
