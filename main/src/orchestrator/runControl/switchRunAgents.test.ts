/*
 * Checks which agents of a paused run are sent elsewhere, when a switch is refused, and how it is
 * put into words. `pausedRun` builds a run with two agents at two providers and a pause whose
 * payload each test chooses. The choice is stored in the run's row and read back from there, while
 * `resolutions` collects the text with which the pause was settled.
 */
import { expect, test } from 'vitest';
import { insertRun } from '../../../../test/builders';
import { backlog } from '../../../../test/builders/backlog';
import {
  clearRunAgentTargets,
  describeSwitch,
  readRunAgentTargets,
  type SwitchRunAgentsDeps,
  switchRunAgents,
} from './switchRunAgents';

/**
 * A null payload means that there is no pause at all. An empty one is a pause that says nothing
 * about its cause.
 */
function pausedRun(payload: Record<string, unknown> | null = {}, more: Partial<SwitchRunAgentsDeps> = {}) {
  const { db } = backlog();
  const runId = insertRun(db, { execution_model: 'programmatic', status: 'awaiting_review' });
  const resolutions: string[] = [];
  const deps: SwitchRunAgentsDeps = {
    db,
    // One provider fails each check: `pi` is not enabled, `omp` is enabled but not ready.
    isProviderEnabled: (provider) => provider !== 'pi',
    isProviderReady: async (provider) => provider !== 'omp',
    listRunAgentTargets: () => [
      { agentKey: 'implement', provider: 'claude' },
      { agentKey: 'code-review', provider: 'codex' },
    ],
    findPendingPause: async () =>
      payload && { reviewItemId: 'r', projectId: 1, payload: { kind: 'decision', ...payload } },
    async resolveItem(_, resolution) {
      resolutions.push(resolution);
      return 'resolved';
    },
    ...more,
  };
  return { db, runId, deps, resolutions };
}

const CODEX = { runtime: 'codex-sdk' } as const;

test('only the agents that the limit has stopped go on elsewhere, and each switch keeps the others', async () => {
  const agentKeys = ['implement', 'code-review'];
  // The pause names both agents, but just `implement` works at `claude`, the provider that is
  // blocked. So `code-review` is not switched.
  const { db, runId, deps, resolutions } = pausedRun({ agentKeys, blockedProvider: 'claude' });
  const other = {
    ...deps,
    // Without a payload neither names nor a provider are known, so the switch takes the agents
    // listed for the run, here `code-review` alone.
    findPendingPause: async () => ({ reviewItemId: 'r', projectId: 1, payload: null }),
  };
  const model = { runtime: 'claude-sdk', model: 'haiku' } as const;
  // Both switches start at once on the same run. The lock lets the second read what the first has
  // stored; without it, both could start from no targets and the later write would lose the
  // other's agent.
  const [first] = await Promise.all([
    switchRunAgents({ runId, target: CODEX }, deps),
    switchRunAgents(
      { runId, target: model },
      { ...other, listRunAgentTargets: () => [{ agentKey: 'code-review', provider: 'codex' }] },
    ),
  ]);
  expect(first).toEqual({ delivered: true, agentKeys: ['implement'] });
  expect(readRunAgentTargets(db, runId)).toEqual({ implement: CODEX, 'code-review': model });
  expect(resolutions).toEqual([
    'retry: switched 1 agent(s) (implement) → codex-sdk',
    'retry: switched 1 agent(s) (code-review) → claude-sdk / haiku',
  ]);
  expect(await clearRunAgentTargets({ runId }, deps)).toEqual({ delivered: true });
  expect(readRunAgentTargets(db, runId)).toBeNull();
});

// The rows follow the order of the checks. Each is refused before anything is written, so the row
// keeps no targets and the pause stays open.
test.each([
  ['no_pause', null, CODEX],
  ['supervisor_blocked', { origin: 'triage' }, CODEX],
  ['provider_disabled', {}, { runtime: 'pi-sdk' }],
  ['provider_not_ready', {}, { runtime: 'omp-sdk' }],
] as const)('nothing is switched: %s', async (noOp, payload, target) => {
  const { db, runId, deps, resolutions } = pausedRun(payload);
  expect(await switchRunAgents({ runId, target }, deps)).toEqual({ noOp });
  expect([readRunAgentTargets(db, runId), resolutions]).toEqual([null, []]);
});

// Six of seven names are shown and 7 - 6 = 1 is counted. A target without a runtime reads `run
// runtime`, and one without a model leaves that part out.
test('a long list of agents is cut short', () => {
  const keys = ['a', 'b', 'c', 'd', 'e', 'f', 'g'];
  expect(describeSwitch(keys, { effort: 'high' })).toBe(
    'retry: switched 7 agent(s) (a, b, c, d, e, f, +1 more) → run runtime · effort high',
  );
});
