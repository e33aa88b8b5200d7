/*
 * Checks which workflow definitions the schema refuses and what it reports for them. Small
 * builders make valid steps, phases and flows, and each refused case spoils one thing in them, so
 * its issue can be traced to a single rule. The first table wraps one step in a one-phase flow,
 * the second passes whole flows, and the last test parses a valid one.
 */
import { expect, test } from 'vitest';
import { workflowDefinitionSchema } from './workflowDefinitionSchema';

/**
 * Fields in "more" come last and so replace the valid defaults.
 */
const step = (id: string, more = {}) => ({
  id,
  name: 'Step',
  agent: 'idea-extractor',
  mcps: [],
  retries: 0,
  ...more,
});
const phase = (id: string, ...steps: object[]) => ({ id, label: 'Plan', color: '#3b6dd6', steps });
const flow = (...phases: object[]) => ({ id: 'my-flow', phases });

/**
 * "more" goes into fanOut and not into the step, so an "inner" given there replaces the default
 * list.
 */
const lane = (more: object) =>
  step('lanes', { fanOut: { over: 'tasks', inner: [inner('implement')], ...more } });
const inner = (id: string, more = {}) => ({ id, agent: 'implement', ...more });

/**
 * One "path: message" line for each issue, such as "phases.0.steps.0.name: step name is required",
 * and an empty list when the definition passes.
 */
const issuesOf = (definition: unknown) =>
  workflowDefinitionSchema
    .safeParse(definition)
    .error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`) ?? [];

test.each([
  [step('one', { name: '' }), 'name: step name is required'],
  [step('one', { agent: '' }), 'agent: step agent is required'],
  [step('one', { retries: -1 }), 'retries: retries must be a non-negative integer'],
  [step('one', { gateHeader: '' }), 'gateHeader: gateHeader must be non-empty when set'],
  [step('one', { outputArtifact: { atype: 'generic', label: '' } }), 'outputArtifact.label is required'],
  [step('one', { outputArtifact: { atype: 'poem', label: 'Poem' } }), 'outputArtifact.atype'],
  [step('Not Kebab'), 'id: must be in kebab-case'],
  [{ ...step('one'), mcps: undefined }, 'mcps'],
  [step('one', { loopback: 'elsewhere' }), 'loopback: "elsewhere" is no step beside this one'],
  [lane({ maxConcurrency: 0 }), 'maxConcurrency'],
  [lane({ maxConcurrency: 2.5 }), 'maxConcurrency'],
  [lane({ inner: [inner('a'), inner('a')] }), 'fanOut.inner.1.id: the id "a" is taken'],
  [lane({ inner: [inner('a', { loopback: 'lanes' })] }), 'fanOut.inner.0.loopback'],
])('a step that is refused: %j', (refused, issue) => {
  // The list must hold exactly one issue, so a second complaint fails the test too. The rows can
  // leave out the leading "phases.0.steps.0." because only a part is compared.
  expect(issuesOf(flow(phase('plan', refused)))).toEqual([expect.stringContaining(issue)]);
});

test.each([
  [flow(), 'phases: a workflow needs a phase'],
  [flow(phase('plan')), 'phases.0.steps: a phase needs a step'],
  [flow({ ...phase('plan', step('one')), color: 'blue' }), 'phases.0.color'],
  [flow(phase('plan', step('one')), phase('plan', step('two'))), 'phases.1.id: the id "plan" is taken'],
  [
    flow(phase('plan', step('one')), phase('build', step('one'))),
    'phases.1.steps.0.id: the id "one" is taken',
  ],
  [{ ...flow(phase('plan', step('one'))), agentConfigs: { context: { effort: 'ultra' } } }, 'effort'],
])('a workflow that is refused: %j', (refused, issue) => {
  expect(issuesOf(refused)).toEqual([expect.stringContaining(issue)]);
});

test('a loopback may lead to the step itself, and unknown members are dropped', () => {
  const lanes = lane({ inner: [inner('implement', { loopback: 'implement' })] });
  const definition = flow(phase('plan', step('one'), { ...lanes, loopback: 'one' }));
  expect(workflowDefinitionSchema.parse({ ...definition, mood: 'good' })).toEqual(definition);
});
