import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import type { askClaudeOnce } from '../../services/panels/claude';
import type { RevisionDeps } from './revisionWorker';

const TIMEOUT_MS = 10 * 60_000;

const answerSchema = z.object({ revisedDocument: z.string() });
/** Claude Code refuses schemas of a later draft. */
const jsonSchema = z.toJSONSchema(answerSchema, { target: 'draft-7' });

export interface RevisionQueryDeps {
  askClaude: typeof askClaudeOnce;
  /** Read for each question, as the user may change it. */
  claudeExecutablePath: () => string | undefined;
  signal: AbortSignal;
}

/** Asks an agent that sees nothing but the question: it has no tools, and its folder is empty. */
export function makeRevisionQuery(deps: RevisionQueryDeps): RevisionDeps['queryFn'] {
  return async ({ prompt }) => {
    const cwd = await mkdtemp(join(tmpdir(), 'halvoran-revision-'));
    try {
      const { structured } = await deps.askClaude({
        prompt,
        timeoutMs: TIMEOUT_MS,
        signal: deps.signal,
        options: {
          cwd,
          allowedTools: [],
          tools: [],
          disallowedTools: ['mcp__*'],
          settingSources: [],
          strictMcpConfig: true,
          mcpServers: {},
          outputFormat: { type: 'json_schema', schema: jsonSchema },
          pathToClaudeCodeExecutable: deps.claudeExecutablePath(),
        },
      });
      const answer = answerSchema.safeParse(structured);
      if (answer.success) return answer.data;
      throw new Error('the revision agent returned no document');
    } finally {
      await rm(cwd, { recursive: true, force: true });
    }
  };
}
