/*
 * Calls the run tool through an agent socket on a test database and compares its answer, once for
 * a planner run with an idea and a worktree and once for a `__quick__` run.
 */
import { expect, test } from 'vitest';
import { insertRun } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import { backlog } from '../../../../test/builders/backlog';
import { registerRunTool } from './runTool';

test('an agent learns which run it works for', async () => {
  const { db, add } = backlog();
  registerRunTool({ db });
  const { callTool } = await agentSocket(db);
  const idea = await add('idea', { title: 'Checkout' });
  const runId = insertRun(db, {
    workflow: 'planner',
    current_step_id: 'context',
    seed_idea_id: idea,
    worktree_path: '/worktree',
  });
  expect(await callTool(runId, 'halvoran_get_run')).toEqual({
    run_id: runId,
    workflow: 'planner',
    status: 'running',
    step_ids: expect.arrayContaining(['context', 'approve-plan']),
    current_step_id: 'context',
    worktree: '/worktree',
    prototype_folder: '/worktree/.halvoran/prototype',
    batch_id: null,
    ideas: [{ idea_id: idea, ref: 'IDEA-001', title: 'Checkout' }],
  });
  // A `__quick__` run has neither steps nor an idea here, and both come back as empty lists rather
  // than as missing fields.
  const chat = await callTool(insertRun(db, { workflow: '__quick__' }), 'halvoran_get_run');
  expect(chat).toMatchObject({ step_ids: [], ideas: [] });
});
