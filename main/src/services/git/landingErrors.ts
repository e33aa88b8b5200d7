import type { LandingObstacle } from '../../../../shared/types/sessionGit';
import { RunFailure } from '../../utils/commandRunner';

/** The landing was stopped by something that a person can clear away. */
export class LandingStopped extends Error {
  override readonly name: string = 'LandingStopped';

  constructor(
    readonly reason: LandingObstacle,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The worktree's changes and those of the target branch contradict each other. */
export class MergeConflictError extends LandingStopped {
  override readonly name = 'MergeConflictError';

  constructor(
    target: string,
    readonly files: readonly string[],
    cause: unknown,
  ) {
    const message = `Failed to rebase worktree onto ${target}. Conflicts must be resolved first.`;
    super('conflict', message, { cause });
  }
}

/** Nothing landed, and both branches are where they were. */
export class LandingError extends Error {
  override readonly name = 'LandingError';
  /** What stopped the landing. */
  readonly originalError: Error;
  readonly reason: LandingObstacle | undefined;
  /** Everything that git said, or the message of the original error. */
  readonly gitOutput: string;
  /** Absent when no command failed. */
  readonly commandLine: string | undefined;

  constructor(message: string, reason: unknown) {
    super(message, { cause: reason });
    this.originalError = reason instanceof Error ? reason : new Error(String(reason));
    this.reason = reason instanceof LandingStopped ? reason.reason : undefined;
    const failure = [reason, this.originalError.cause].find((error) => error instanceof RunFailure);
    this.gitOutput = (failure && allOutput(failure)) || this.originalError.message;
    this.commandLine = failure?.commandLine;
  }
}

export class PushError extends Error {
  override readonly name = 'PushError';

  constructor(
    readonly workingDirectory: string,
    readonly gitOutput: string,
    cause: unknown,
  ) {
    super((cause instanceof Error && cause.message) || 'Git push failed', { cause });
  }
}

/** Both streams: git names the files of a conflict on the one and the commit on the other. */
export function allOutput({ stdout, stderr }: { stdout: string; stderr: string }): string {
  return [stdout.trim(), stderr.trim()].filter(Boolean).join('\n');
}
