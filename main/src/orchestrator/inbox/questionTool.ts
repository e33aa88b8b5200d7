/*
 * Gives agents a tool that puts one to four questions to the user and stays open until they are
 * answered. The schema checks the input and fills in defaults, then the handler passes the
 * questions to the `QuestionRouter` and returns its promise. An aborted call takes its own
 * questions back.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { registerAgentTool } from '../mcpServer/toolRegistry';
import { QuestionRouter } from '../questionRouter';
import { sourceOfAsk } from './askers';

const question = z.object({
  question: z.string().min(1),
  header: z.string().describe('One or two words that name the matter.'),
  multi_select: z.boolean().default(false),
  options: z
    .array(
      z.object({
        label: z.string().min(1),
        description: z.string().optional(),
        preview: z.string().optional().describe('Shown beside the option, such as a sketch or some code.'),
      }),
    )
    .default([])
    .describe('Empty for free text, which a person can always write.'),
});

/** For agents whose own way of asking says less, or that have none. */
export function registerQuestionTool(): void {
  registerAgentTool({
    name: 'halvoran_request_user_input',
    callers: ['flow', 'chat'],
    access: 'write',
    description:
      'Ask the user and wait for the answer, however long that takes. Put together what belongs together, and ' +
      'offer options where there are some. The answers stand under the words of your questions.',
    input: z.object({ questions: z.array(question).min(1).max(4) }),
    handler: async ({ questions }, { runId, spawnKey = '' }, signal) => {
      // Looked up with each call, so that registering the tool needs no router yet.
      const router = QuestionRouter.getInstance();
      const callId = randomUUID();
      const source = sourceOfAsk(spawnKey, callId); // so that whoever gives up takes back only this
      // Attached before the question is asked, so that no abort in between is missed.
      signal.addEventListener('abort', () => router.clearPendingForSource(runId, source), { once: true });
      // Agents write `multi_select`, the router's payload has `multiSelect`; the other fields keep
      // their names.
      const payload = questions.map(({ multi_select: multiSelect, ...rest }) => ({ ...rest, multiSelect }));
      return router.requestQuestion(runId, callId, payload, () => {}, source);
    },
  });
}
