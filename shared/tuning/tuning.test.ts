/*
 * Checks the tuning code against the real built-in workflows, and against small definitions made
 * here where one rule has to be seen alone. The first tests go through each workflow at each
 * level, so a new workflow or preset is covered without a new test. Later ones fix exact results:
 * which steps are left, which loopbacks survive, where each agent runs, and how a token estimate
 * is chosen.
 */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { validateWorkflowDefinition } from '../types/workflowDefinitionSchema';
import {
  flattenStepIds,
  flattenSteps,
  HALVORAN_WORKFLOW_NAMES,
  parseWorkflowDefinition,
  resolveWorkflowDefinition,
  type WorkflowDefinition,
} from '../types/workflows';
import { WORKFLOW_DEFINITIONS } from '../workflows/builtInDefinitions';
import {
  applyTuningPreset,
  codexPinForClaude,
  definitionHasStepKey,
  estimateTuningLevelTokens,
  getTuningPreset,
  materializeForLevel,
  materializeForLevelAndMix,
  parseStepKey,
  RUNTIME_MIXES,
  resolveEffectiveDefinition,
  resolveEffectiveDefinitionWithMix,
  serializeDefinition,
  TUNING_LEVELS,
} from '.';

/**
 * Includes "custom", which has no preset and so shows what happens when nothing is tuned.
 */
const FLOWS_AND_LEVELS = HALVORAN_WORKFLOW_NAMES.flatMap((flow) =>
  TUNING_LEVELS.map((level) => [flow, level] as const),
);

test.each(FLOWS_AND_LEVELS)('%s at %s can be stored and run with every runtime mix', (flow, level) => {
  for (const mix of RUNTIME_MIXES) {
    const text = materializeForLevelAndMix(flow, '{}', level, mix);
    const definition = resolveEffectiveDefinitionWithMix(flow, '{}', level, mix);
    // The text is a string in any case, so a null definition would fail here.
    expect(definition && serializeDefinition(definition)).toBe(text);
    // The schema must neither refuse nor strip what tuning and mixing add, such as providerModel
    // or promptAddendum.
    expect(validateWorkflowDefinition(JSON.parse(text))).toEqual(definition);
  }
  // The default mix takes a shorter path, which must give the same text to the letter.
  expect(materializeForLevelAndMix(flow, '{}', level, 'claude')).toBe(materializeForLevel(flow, '{}', level));
});

test('levels choose models; only the efficient one also changes steps, and not of every workflow', () => {
  // Lists the workflows and levels at which a preset changes the given member of the built-in
  // definition.
  const unlike = (member: 'phases' | 'agentConfigs') =>
    FLOWS_AND_LEVELS.filter(([flow, level]) => {
      const builtIn = WORKFLOW_DEFINITIONS[flow];
      return !isDeepStrictEqual(applyTuningPreset(builtIn, flow, level)[member], builtIn[member]);
    }).map(([flow, level]) => `${flow} ${level}`);
  expect(unlike('phases')).toEqual(['planner efficient', 'sprint efficient', 'ship efficient']);
  // Three per workflow, because "custom" changes nothing. A standard preset that only repeated the
  // built-in pins would make the count too low.
  expect(unlike('agentConfigs')).toHaveLength(HALVORAN_WORKFLOW_NAMES.length * 3);
});

test.each(FLOWS_AND_LEVELS)(
  'the preset of %s at %s addresses steps that exist, and can be applied again',
  (flow, level) => {
    const builtIn = WORKFLOW_DEFINITIONS[flow];
    const preset = getTuningPreset(flow, level);
    const keys = [...(preset?.removeSteps ?? []), ...Object.keys(preset?.outerStepPatches ?? {})];
    // Comparing the list with an empty one makes a failure name the wrong keys.
    expect(keys.filter((key) => !definitionHasStepKey(builtIn, key))).toEqual([]);

    const tuned = applyTuningPreset(builtIn, flow, level);
    // The second time, removed keys match nothing, and patches and pins write the values that are
    // already there.
    expect(applyTuningPreset(tuned, flow, level)).toEqual(tuned);
  },
);

test('the efficient level drops whole stages and tells their work to who is left', () => {
  const planner = resolveEffectiveDefinition('planner', '{}', 'efficient');
  // The first two steps are left out of the comparison, so "epics", third in this list, is at
  // index 4 below.
  expect(flattenStepIds(planner).slice(2)).toEqual([
    'expand-spec',
    'approve-design',
    'epics',
    'approve-plan',
  ]);
  expect(flattenSteps(planner)[4]?.outputArtifact?.atype).toBe('decomposed-stories');
  // Removing a step does not remove its agent's settings, so the efficient preset itself must not
  // pin "tasks".
  expect(planner?.agentConfigs).not.toHaveProperty('tasks');

  for (const flow of ['sprint', 'ship'] as const) {
    const definition = resolveEffectiveDefinition(flow, '{}', 'efficient');
    const lanes = flattenSteps(definition).find((step) => step.fanOut)?.fanOut;
    // Three links of the chain are gone, but both loopbacks lead to "implement", which stays, so
    // neither is pruned.
    expect(lanes?.inner.map((step) => `${step.id} -> ${step.loopback}`)).toEqual([
      'implement -> implement',
      'task-verify -> implement',
    ]);
    // The dot does not match a line break, so the addendum must name both stages on one line and
    // in this order.
    expect(definition?.agentConfigs?.implement).toMatchObject({
      model: 'sonnet',
      effort: 'medium',
      promptAddendum: expect.stringMatching(/write-tests.*code-review/),
    });
  }
});

test('whoever derives a definition may change it without changing the next one', () => {
  const text = materializeForLevel('planner', '{}', 'efficient');
  const mine = resolveEffectiveDefinition('planner', '{}', 'efficient');
  // Writes into the nested artifact where there is one. That of "epics" comes from the preset, so
  // this fails if patches are assigned without cloning.
  for (const step of flattenSteps(mine)) Object.assign(step.outputArtifact ?? step, { label: 'Mine' });
  expect(materializeForLevel('planner', '{}', 'efficient')).toBe(text);
});

test('a level keeps what else is said about an agent, and prunes only the loopbacks it orphans', () => {
  const step = (id: string, loopback?: string) => ({ id, name: id, agent: 'context', loopback });
  // The ids matter: "refine/tasks" is a key that the efficient planner removes.
  const definition: WorkflowDefinition = {
    id: 'planner',
    phases: [
      {
        id: 'refine',
        label: 'Refine',
        color: '#c96442',
        steps: [step('tasks'), step('one', 'tasks'), step('two', 'one')],
      },
    ],
    agentConfigs: { context: { model: 'haiku', runtime: 'codex-sdk', providerModel: 'gpt-5.2-codex' } },
  };
  const tuned = applyTuningPreset(definition, 'planner', 'efficient');
  // "one" pointed at the removed step and loses its loopback; "two" points at "one" and keeps it.
  expect(flattenSteps(tuned).map(({ id, loopback }) => [id, loopback])).toEqual([
    ['one', undefined],
    ['two', 'one'],
  ]);
  // The runtime and providerModel stay, the model is replaced and the effort is added.
  expect(tuned.agentConfigs?.context).toEqual({
    ...definition.agentConfigs?.context,
    model: 'sonnet',
    effort: 'medium',
  });

  // The definition can be used again because the first call changed only its copy. Here the phase
  // loses its only step and goes with it.
  const emptied = { ...definition, phases: [{ ...definition.phases[0]!, steps: [step('tasks')] }] };
  expect(applyTuningPreset(emptied, 'planner', 'efficient').phases).toEqual([]);
});

test('only the custom level runs what is in the slot, and a workflow of the user always does', () => {
  const own = {
    id: 'own',
    phases: [{ id: 'only', label: 'Only', color: '#000000', steps: [{ id: 'a', name: 'A', agent: 'x' }] }],
  };
  const slot = JSON.stringify(own);
  const phasesAt = (flow: string, text: string) =>
    TUNING_LEVELS.map((level) => resolveEffectiveDefinition(flow, text, level)?.phases[0]?.id);
  // "custom" is the last level, so only the fourth result comes from the slot; "plan" is the first
  // phase of the built-in sprint.
  expect(phasesAt('sprint', slot)).toEqual(['plan', 'plan', 'plan', 'only']);
  expect(phasesAt('my-flow', slot)).toEqual(['only', 'only', 'only', 'only']);
  expect(resolveEffectiveDefinition('my-flow', '{}', 'standard')).toBeNull();
  expect(resolveEffectiveDefinitionWithMix('my-flow', '{}', 'standard', 'codex')).toBeNull();
  expect(resolveWorkflowDefinition('sprint', materializeForLevel('sprint', slot, 'custom'))).toEqual(own);
});

test('a step key has two parts, or four around the word "inner"', () => {
  expect(parseStepKey('plan/context')).toEqual({ phaseId: 'plan', stepId: 'context' });
  expect(parseStepKey('a/b/inner/c')).toEqual({ phaseId: 'a', stepId: 'b', innerId: 'c' });
  const malformed = ['', 'a', 'a/b/c', 'a/b/outer/c', 'a/b/inner/c/d', 'a//c', '/b', 'a/', 'a/b/inner/'];
  // A parsed key is an object and passes the filter, null does not, so any malformed key that was
  // accepted would be listed.
  expect(malformed.filter(parseStepKey)).toEqual([]);
});

// Opus goes down a rung and Fable up one: "max" is rung 3, which for Opus becomes 2, high. A
// missing effort counts as rung 1, so Opus gets low. Haiku and unknown models ignore the effort,
// which is why null with "off" still gives medium.
test.each([
  ['sonnet', 'max', 'gpt-6-luna', 'xhigh'],
  ['sonnet', null, 'gpt-6-luna', 'medium'],
  ['sonnet-250k', 'high', 'gpt-6-luna', 'high'],
  ['haiku', 'high', 'gpt-6-luna', 'low'],
  ['opus', 'medium', 'gpt-6.1-sol', 'low'],
  ['opus', 'max', 'gpt-6.1-sol', 'high'],
  ['opus', null, 'gpt-6.1-sol', 'low'],
  ['opus-250k', 'high', 'gpt-6.1-sol', 'medium'],
  ['fable', 'low', 'gpt-6.1-sol', 'medium'],
  ['fable', 'high', 'gpt-6.1-sol', 'xhigh'],
  ['fable', null, 'gpt-6.1-sol', 'high'],
  ['llama', 'high', 'gpt-6-luna', 'medium'],
  [null, 'off', 'gpt-6-luna', 'medium'],
])('%s at effort %s runs at Codex as %s at %s', (model, effort, providerModel, codexEffort) => {
  expect(codexPinForClaude(model, effort)).toEqual({ providerModel, effort: codexEffort });
});

test('with Codex in the lead, its agents do the work of a sprint and those of Claude check it', () => {
  const agents = resolveEffectiveDefinitionWithMix('sprint', '{}', 'standard', 'codex-primary')?.agentConfigs;
  const luna = { runtime: 'codex-sdk', providerModel: 'gpt-6-luna' };
  const claude = { model: 'opus', runtime: 'claude-sdk' };
  // "address-review" goes from high to medium as Opus loses a rung. "write-tests" has no pin at
  // all, so it gets the default effort and no model. The checking agents keep their pins and are
  // marked as Claude's.
  expect(agents).toEqual({
    'dependency-analyzer': { model: 'sonnet', effort: 'medium', ...luna },
    implement: { model: 'sonnet', effort: 'high', ...luna },
    'write-tests': { effort: 'medium', ...luna },
    'address-review': { model: 'opus', effort: 'medium', runtime: 'codex-sdk', providerModel: 'gpt-6.1-sol' },
    'code-review': { effort: 'high', ...claude },
    'sprint-verify': { effort: 'high', ...claude },
    'sprint-review': { effort: 'high', ...claude },
    'task-verify': { effort: 'medium', ...claude },
    'visual-verify': { effort: 'medium', ...claude },
  });
});

test('a mix overwrites where an agent runs and keeps what it is told', () => {
  // This text becomes the custom slot below, so "implement" arrives routed to Codex and the second
  // mix has to drop its providerModel. Its effort is unchanged because Sonnet at medium is medium
  // at Codex too.
  const slot = materializeForLevelAndMix('sprint', '{}', 'efficient', 'codex');
  const mixed = parseWorkflowDefinition(
    materializeForLevelAndMix('sprint', slot, 'custom', 'claude-primary'),
  );
  expect(mixed?.agentConfigs?.implement).toEqual({
    model: 'sonnet',
    effort: 'medium',
    runtime: 'claude-sdk',
    promptAddendum: getTuningPreset('sprint', 'efficient')?.promptAddenda?.implement,
  });
});

test('a level is estimated from its own runs, else from those of the others, else by a guess', () => {
  const none = { efficient: [], standard: [], thorough: [], custom: [] };
  const sources = (samples: typeof none | Record<keyof typeof none, number[]>) =>
    Object.values(estimateTuningLevelTokens('sprint', samples)).map((estimate) => estimate.source);
  expect(sources(none)).toEqual(['static', 'static', 'static', 'static']);

  const samples = { ...none, standard: [3_000_000, 1_000_000, 2_400_000, 2_000_000] };
  // Standard has four runs, above the minimum of three. Custom has none and is not derived from
  // other levels, so it stays a guess.
  expect(sources(samples)).toEqual(['derived', 'measured', 'derived', 'static']);
  // The middle two of the sorted runs are 2.0M and 2.4M, so the median is 2.2M; 0.4 of that is
  // 880K. The four samples of "efficient" are the pooled runs, not its own.
  expect(estimateTuningLevelTokens('sprint', samples)).toMatchObject({
    efficient: { label: '~880K tokens', samples: 4 },
    standard: { label: '~2.2M tokens', samples: 4 },
  });
});
