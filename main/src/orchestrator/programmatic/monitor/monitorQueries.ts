/** How the supervisor of a run thinks: each question is an agent of its own, which may read and nothing else. */
import type { OneShotAnswer, OneShotQuestion } from '../../../services/panels/claude/oneShotQuery';

export interface MonitorTextQuestion {
  prompt: string;
  /** The worktree of the run. */
  cwd: string;
  model?: string;
  signal?: AbortSignal;
}

export interface MonitorStructuredQuestion extends MonitorTextQuestion {
  /** A JSON schema. */
  schema: Record<string, unknown>;
}

export type MonitorTextQuery = (question: MonitorTextQuestion) => Promise<string>;
/** What it answers keeps to the schema at best. Whoever reads it looks again. */
export type MonitorStructuredQuery = (question: MonitorStructuredQuestion) => Promise<unknown>;

export type AskOnce = (question: OneShotQuestion) => Promise<OneShotAnswer>;

export const CONSULT_TIMEOUT_MS = 3 * 60_000;
export const ANSWER_TIMEOUT_MS = 2 * 60_000;

/** Room for a few looks at the files before the answer. */
const MAX_TURNS = 15;

export function makeSdkStructuredQuery(
  claudeExecutablePath: () => string | undefined,
  askOnce: AskOnce,
): MonitorStructuredQuery {
  return async ({ schema, ...question }) => {
    const outputFormat = { type: 'json_schema', schema } as const;
    const options = { ...readOnlyOptions(question, claudeExecutablePath()), outputFormat };
    const answer = await askOnce({
      prompt: question.prompt,
      options,
      timeoutMs: CONSULT_TIMEOUT_MS,
      signal: question.signal,
    });
    return answer.structured;
  };
}

export function makeSdkTextQuery(
  claudeExecutablePath: () => string | undefined,
  askOnce: AskOnce,
): MonitorTextQuery {
  return async (question) => {
    const options = readOnlyOptions(question, claudeExecutablePath());
    const { prompt, signal } = question;
    const answer = await askOnce({ prompt, options, timeoutMs: ANSWER_TIMEOUT_MS, signal });
    return answer.text;
  };
}

function readOnlyOptions({ cwd, model }: MonitorTextQuestion, executable: string | undefined) {
  return {
    cwd,
    ...(executable && { pathToClaudeCodeExecutable: executable }),
    ...(model && { model }),
    tools: ['Read', 'Grep', 'Glob'],
    settingSources: [], // agents can write the settings of their worktree, hooks included
    strictMcpConfig: true,
    persistSession: false,
    maxTurns: MAX_TURNS,
  } satisfies OneShotQuestion['options'];
}
