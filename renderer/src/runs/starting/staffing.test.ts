/*
 * Checks how a choice of worker, checker and leader becomes the fields of a launch. The table
 * starts from the usual staffing of a sprint and applies changes one after another, so a row
 * covers both what `restaffed` adjusts and what `staffedLaunch` writes. The later tests cover
 * variants that take turns and a provider that is switched off.
 */
import { expect, test } from 'vitest';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { restaffed, type Staffing, staffedLaunch, usualStaffing } from './staffing';

/**
 * A null mix makes the staffing code fall back to the default mix, so a row expects `runtimeMix`
 * only where the staffing calls for another one.
 */
const sprint = { id: 'wf', name: 'sprint', runtime_mix: null } as Workflow;
const usual = usualStaffing(sprint);

test.each<[string, Partial<Staffing>[], object]>([
  ['as it is', [], { substrate: 'sdk', model: 'opus' }],
  [
    'checked by Codex, which no single agent can lead',
    [{ leader: 'orchestrated' }, { checker: 'codex' }],
    {
      agentRuntime: 'claude-sdk',
      executionModel: 'programmatic',
      model: 'opus',
      runtimeMix: 'claude-primary',
    },
  ],
  [
    'done and checked by Codex',
    [{ worker: 'codex-sdk' }],
    { agentRuntime: 'codex-sdk', executionModel: 'programmatic', runtimeMix: 'codex' },
  ],
  [
    'led by one Codex, which then also checks',
    [{ worker: 'codex-sdk' }, { checker: 'claude' }, { leader: 'orchestrated' }],
    { agentRuntime: 'codex-sdk', executionModel: 'orchestrated' },
  ],
  [
    'done by pi, which can lead nobody',
    [{ leader: 'orchestrated' }, { worker: 'pi-sdk' }],
    { agentRuntime: 'pi-sdk', executionModel: 'programmatic' },
  ],
  [
    "in Claude's terminal, which leads itself",
    [{ worker: 'claude-interactive' }],
    { agentRuntime: 'claude-interactive', executionModel: 'orchestrated', model: 'opus' },
  ],
])('a sprint %s', (_, changes, launch) => {
  // Changes apply from left to right, each to the result of the one before. `toEqual` ignores keys
  // that are undefined, but a surplus key with a value fails the row.
  expect(staffedLaunch(sprint, changes.reduce(restaffed, usual))).toEqual(launch);
});

test('what nobody has chosen is left to variants that take turns', () => {
  // The first row of the table has the same staffing and also expects a model; here `takesTurns`
  // removes it.
  expect(staffedLaunch(sprint, usual, { takesTurns: true })).toEqual({ substrate: 'sdk' });
  const settings = { runTypeDefaults: { 'workflow:wf': { agentRuntime: 'codex-sdk' } } } as const;
  const staffing = usualStaffing(sprint, settings);
  expect(staffedLaunch(sprint, staffing, { takesTurns: true, settings })).toMatchObject({
    agentRuntime: 'codex-sdk',
  });
});

test('who is switched off neither works nor checks unless somebody says so', () => {
  const settings = { agentProviderAccess: { claude: false } };
  const staffing = usualStaffing(sprint, settings);
  expect(staffing).toMatchObject({ worker: 'codex-sdk', checker: 'codex' });
  // The staffing is the usual one, yet the runtime is written out, because the worker differs from
  // the one wanted before access was considered.
  expect(staffedLaunch(sprint, staffing, { settings })).toMatchObject({
    agentRuntime: 'codex-sdk',
    runtimeMix: 'codex',
  });
});
