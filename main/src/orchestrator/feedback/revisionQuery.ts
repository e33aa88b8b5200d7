import { z } from 'zod';
import type { askClaudeWithoutTools } from '../../services/panels/claude';
import type { CodexAnswer, CodexQuestion } from '../../services/panels/codex/codexQuestion';
import { inEmptyFolder } from '../../utils/emptyFolder';
import type { RevisionDeps } from './revisionWorker';

const TIMEOUT_MS = 10 * 60_000;

const answerSchema = z.object({ revisedDocument: z.string() });
/** Claude Code refuses schemas of a later draft. */
const jsonSchema = z.toJSONSchema(answerSchema, { target: 'draft-7' });

export interface RevisionQueryDeps {
  /** Undefined where Claude is the one to ask. */
  askCodex: (question: Omit<CodexQuestion, 'cwd'>) => Promise<CodexAnswer | undefined>;
  askClaude: typeof askClaudeWithoutTools;
  /** Read for each question, as the user may change it. */
  claudeExecutablePath: () => string | undefined;
  signal: AbortSignal;
}

/** Asks an agent that sees nothing but the question: it has no tools, and its folder is empty. */
export function makeRevisionQuery({
  askCodex,
  askClaude,
  ...deps
}: RevisionQueryDeps): RevisionDeps['queryFn'] {
  return async ({ prompt }) => {
    const question = { prompt, timeoutMs: TIMEOUT_MS, signal: deps.signal };
    const fromClaude = () =>
      inEmptyFolder((cwd) =>
        askClaude({
          ...question,
          options: {
            cwd,
            outputFormat: { type: 'json_schema', schema: jsonSchema },
            pathToClaudeCodeExecutable: deps.claudeExecutablePath(),
          },
        }),
      );
    const { structured } = (await askCodex({ ...question, schema: jsonSchema })) ?? (await fromClaude());
    const answer = answerSchema.safeParse(structured);
    if (answer.success) return answer.data;
    throw new Error('the revision agent returned no document');
  };
}
