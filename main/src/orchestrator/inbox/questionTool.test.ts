/*
 * Runs the tool against a migrated database and an agent socket. The first half asks, replies
 * through the router and expects the reply as the tool's result; the second closes the connection
 * before any reply and expects the question to be gone.
 */
import { expect, test } from 'vitest';
import { eventually, insertRun, migratedDatabase } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { requestTypeOf } from '../mcpServer/frames';
import { QuestionRouter } from '../questionRouter';
import { registerQuestionTool } from './questionTool';

test('an agent asks with a tool and reads the answer, or takes the question back when it gives up', async () => {
  const db = migratedDatabase();
  const router = QuestionRouter.initialize(db);
  registerQuestionTool();
  const socket = await agentSocket(db);
  const runId = insertRun(db);
  const questions = [{ question: 'Which tea?', header: 'Tea', options: [{ label: 'Green' }] }];

  // Not awaited yet: it settles only after `respond` below, so waiting here would hang the test.
  const answer = socket.callTool(runId, 'halvoran_request_user_input', { questions });
  // `multi_select` was left out above, so the false comes from the schema's default.
  await eventually(() => router.getPending()).toMatchObject([{ runId, questions: [{ multiSelect: false }] }]);
  await router.respond(router.getPending()[0]!.id, { answers: { 'Which tea?': 'Green' } });
  expect(await answer).toEqual({ answers: { 'Which tea?': 'Green' } });

  const impatient = socket.connect(runId);
  void impatient.ask({ type: requestTypeOf('halvoran_request_user_input'), client: 'test', questions });
  await eventually(() => router.getPending()).toHaveLength(1);
  impatient.close();
  await eventually(() => router.getPending()).toEqual([]);
});
