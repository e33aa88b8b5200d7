/*
 * Checks which runs and sessions hold an idea and when they let go of it, by writing rows straight
 * into the database of a fresh board and asking again after each change. The cases for runs vary
 * the list of ideas and the status, and the case for plans finishes one step at a time.
 */
import { beforeEach, expect, test } from 'vitest';
import { flattenStepIds, resolveWorkflowDefinition } from '../../../shared/types/workflows';
import { insertRow, insertRun } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import { assertIdeaNotBusy, findIdeaBusyReason, IdeaBusyError } from './ideaBusy';

let board: Backlog;
let idea: string;
beforeEach(async () => {
  board = backlog();
  idea = await board.add('idea');
});

test.each([
  ['a run for it alone', { seeds: ['the idea'] }, true],
  ['a run for several ideas', { seeds: ['the idea', 'ide_other'] }, false],
  ['a run that has ended', { seeds: ['the idea'], status: 'completed' as const }, false],
  ['a run whose list is broken', { seeds: null }, true],
])('an idea and %s', (_, { seeds, ...columns }, isBusy) => {
  // The table is built before any idea exists, so it names the idea by a placeholder that is
  // replaced by the real id here.
  const ids = seeds?.map((id) => (id === 'the idea' ? idea : id));
  // A null list is stored as text that is not JSON. The run then still counts as one for its
  // single seed idea, and holds it.
  const run = { seed_idea_id: idea, seed_idea_ids: ids ? JSON.stringify(ids) : 'no list', ...columns };
  const runId = insertRun(board.db, run);
  expect(findIdeaBusyReason(board.db, idea)?.holderId).toBe(isBusy ? runId : undefined);
  expect(findIdeaBusyReason(board.db, idea, runId)).toBeNull();
});

test.each(['programmatic', 'orchestrated'])(
  'a finished plan (%s) leaves its idea free, though it has not landed',
  (execution_model) => {
    const run = { seed_idea_id: idea, workflow: 'planner', status: 'awaiting_review' as const };
    const runId = insertRun(board.db, { ...run, execution_model });
    const steps = flattenStepIds(resolveWorkflowDefinition('planner', null));
    // Asking before each step is recorded shows that the plan holds its idea up to and including
    // the last step, and lets go right after it.
    for (const step_id of steps) {
      expect(findIdeaBusyReason(board.db, idea)?.holderId).toBe(runId);
      expect(board.item(idea).inFlow).toMatchObject([{ runId, hasFinished: false }]);
      insertRow(board.db, 'step_results', { run_id: runId, step_id, outcome: 'done', attempts: 1 });
      insertRow(board.db, 'raw_events', {
        run_id: runId,
        event_type: 'step_transition',
        payload_json: JSON.stringify({ stepId: step_id, status: 'done' }),
      });
    }
    expect(findIdeaBusyReason(board.db, idea)).toBeNull();
    expect(board.item(idea).inFlow).toMatchObject([{ runId, hasFinished: true }]);
  },
);

test('a session holds its idea for as long as it works', () => {
  const session = { name: 'Sketch', initial_prompt: '', worktree_name: 'w', worktree_path: '/w' };
  insertRow(board.db, 'sessions', { id: 'home', home_idea_id: idea, status: 'running', ...session });
  const busy = { code: 'idea_busy', ideaId: idea, arm: 'home-session', holderId: 'home' };
  expect(() => assertIdeaNotBusy(board.db, idea)).toThrow(IdeaBusyError);
  expect(() => assertIdeaNotBusy(board.db, idea)).toThrow(expect.objectContaining(busy));
  // Each change breaks one half of the condition alone: first the session is archived while it
  // still runs, then it is back from the archive but stopped.
  for (const change of [`archived = 1`, `archived = 0, status = 'stopped'`]) {
    board.db.exec(`UPDATE sessions SET ${change}`);
    assertIdeaNotBusy(board.db, idea);
  }
  // The first session is stopped by now. Were it still running, "home-session" would be the
  // answer, since that rule is asked first.
  insertRow(board.db, 'sessions', { id: 'other', origin_idea_id: idea, status: 'running', ...session });
  expect(findIdeaBusyReason(board.db, idea)?.arm).toBe('origin-session');
});
