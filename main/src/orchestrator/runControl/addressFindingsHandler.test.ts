/*
 * Tests the two ways in which a run is sent back to its findings. A run that is orchestrated and
 * handed over gets a written request, through `nudge` or `queueInput`; any other goes to `rewind`.
 * Runs and review items are rows in a database from the builders, while the functions that would
 * reach an agent only record their calls and give fixed answers.
 */
import { expect, test, vi } from 'vitest';
import { insertRow, insertRun } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import { SprintLaneStore } from '../sprintLaneStore';
import { addressFindingsHandler, canAddressFindings } from './addressFindingsHandler';

/**
 * The chat path needs both the orchestrated model and a `handed_over_at` that is not null; its
 * text is never parsed.
 */
const HANDED_OVER = {
  execution_model: 'orchestrated',
  handed_over_at: 'then',
  status: 'awaiting_review',
} as const;

function run(columns: Parameters<typeof insertRun>[1]) {
  const { db } = backlog();
  const runId = insertRun(db, columns);
  // Gathers the texts of `queueInput` and `nudge` alike, so its length tells how many requests
  // went out by either way.
  const said: string[] = [];
  const deps = {
    db,
    runExecutor: {
      hasActiveExecution: vi.fn(() => false),
      queueInput: (_: string, text: string) => void said.push(text),
    },
    nudge: vi.fn(async (_: string, text: string, _options: object) => {
      said.push(text);
      return { delivered: true } as const;
    }),
    rewind: vi.fn(async () => ({ noOp: true, reason: 'race' }) as const),
  };
  return { db, runId, deps, said };
}

test('an agent that has taken a run over is told of its faults, which do not hold that up', async () => {
  const { db, runId, deps, said } = run({ ...HANDED_OVER, agent_provider: 'codex' });
  const item = { project_id: 1, run_id: runId, blocking: 1, title: 'Fault' };
  insertRow(db, 'review_items', { ...item, id: 'fault', kind: 'finding', source: 'agent:eval' });
  // This item holds the run up too, but its source is not `agent:eval`, so it must be missing from
  // the ids that the nudge ignores.
  insertRow(db, 'review_items', { ...item, id: 'gate', kind: 'decision', source: 'gate:human-step:look' });
  expect(await addressFindingsHandler(runId, deps)).toEqual({ delivered: true, viaChat: true });
  expect(deps.nudge.mock.lastCall?.[2]).toMatchObject({ ignoreBlockingReviewItemId: ['fault'] });
  deps.runExecutor.hasActiveExecution.mockReturnValue(true);
  expect(await addressFindingsHandler(runId, deps)).toMatchObject({ queued: true });
  // With a result as the latest event the turn counts as completed though the execution is still
  // active, so nothing is queued and `said` stays at two.
  insertRow(db, 'raw_events', { run_id: runId, event_type: 'result', payload_json: '{}' });
  expect(await addressFindingsHandler(runId, deps)).toEqual({ noOp: true, reason: 'parked' });
  expect(said).toHaveLength(2);
  expect(said[0]).toContain('halvoran_list_run_findings');
  expect(said[0]).toContain('halvoran_request_user_input');
  expect(said[0]).not.toContain('AskUserQuestion');
  expect(deps.rewind).not.toHaveBeenCalled();
});

test.each([
  ['sprint', { execution_model: 'programmatic', status: 'awaiting_review' }, { canAddress: true }],
  ['planner', { execution_model: 'programmatic' }, { canAddress: false, reason: 'unknown_step' }],
  ['sprint', { execution_model: 'orchestrated' }, { canAddress: false, reason: 'not_programmatic' }],
  ['sprint', { ...HANDED_OVER, status: 'completed' }, { canAddress: false, reason: 'terminal' }],
] as const)('whether a %s run can go back to its repairs: %j', async (workflow, columns, answer) => {
  const { db, runId, deps } = run({ workflow, ...columns });
  expect(canAddressFindings(runId, { db, lanes: new SprintLaneStore(db) })).toEqual(answer);
  // The refused cases check the answer only; the handler is not run for them.
  if (!answer.canAddress) return;
  await addressFindingsHandler(runId, deps);
  expect(deps.rewind).toHaveBeenCalledWith(runId, 'address-review');
});
