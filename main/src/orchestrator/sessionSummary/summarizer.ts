import { isRecord } from '../../../../shared/utils/isRecord';
import type { askClaudeWithoutTools } from '../../services/panels/claude';
import type { CodexAnswer, CodexQuestion } from '../../services/panels/codex/codexQuestion';
import { mergeSegmentsToCap, SITTINGS_PER_SUMMARY, type Sitting } from './segments';
import { buildSummaryPrompt } from './summaryPrompt';
import { parseSummaryResponse, type SummaryResponse } from './summaryResponse';

const TIMEOUT_MS = 60_000;

export interface SessionSummarizerDeps {
  /** Undefined where Claude is the one to ask. */
  askCodex: (question: Omit<CodexQuestion, 'cwd'>) => Promise<CodexAnswer | undefined>;
  askClaude: typeof askClaudeWithoutTools;
  modelId: string;
  /** Read for each question, as the user may change it. */
  claudeExecutablePath: () => string | undefined;
}

export interface SummarizeRequest {
  /** "" when there is none yet. */
  previousSummary: string;
  /** Oldest first. */
  segments: readonly Sitting[];
}

export interface SummarizeResult extends SummaryResponse {
  costUsd: number;
}

export type Summarize = (request: SummarizeRequest) => Promise<SummarizeResult>;

/** Every failure is the caller's to judge: nothing is tried again here, and nothing is stored. */
export function makeSessionSummarizer(deps: SessionSummarizerDeps): Summarize {
  return async ({ previousSummary, segments }) => {
    const sittings = mergeSegmentsToCap(segments, SITTINGS_PER_SUMMARY).segments;
    const question = { prompt: buildSummaryPrompt(previousSummary, sittings), timeoutMs: TIMEOUT_MS };
    const answer = await deps.askCodex(question);
    if (answer) return { ...parseSummaryResponse(answer.text), costUsd: 0 }; // it has no price to tell

    let reply = '';
    const { costUsd } = await deps.askClaude({
      ...question,
      onMessage: (message) => {
        if (isRecord(message) && message['type'] === 'assistant')
          reply += extractAssistantText(message['message']);
      },
      // Without a tool in sight there is nothing on which the one turn could be wasted.
      options: {
        model: deps.modelId,
        maxTurns: 1,
        pathToClaudeCodeExecutable: deps.claudeExecutablePath(),
      },
    });
    return { ...parseSummaryResponse(reply), costUsd };
  };
}

export function extractAssistantText(message: unknown): string {
  const content = isRecord(message) ? message['content'] : undefined;
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  const texts = content.filter(isRecord).map(({ type, text }) => (type === 'text' ? text : ''));
  return texts.filter((text) => typeof text === 'string').join('');
}
