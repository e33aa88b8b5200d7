/*
 * Checks that a stored workflow text either reads as a definition or falls back to the built-in of
 * its name, and that the built-ins keep the shape other code relies on. Texts go through
 * `parseWorkflowDefinition` and `resolveWorkflowDefinition`, and `bare` serves as the smallest one
 * that passes. The remaining tests cover what a run may be started with, whether it waits for a
 * plan approval, and how agent overrides survive storage.
 */
import { expect, test } from 'vitest';
import { CANONICAL_AGENT_KEYS } from '../agents';
import { WORKFLOW_DEFINITIONS } from '../workflows/builtInDefinitions';
import { runIsPlanGated } from '../workflows/planGate';
import { validateWorkflowDefinition } from './workflowDefinitionSchema';
import {
  flattenStepIds,
  flattenSteps,
  HALVORAN_WORKFLOW_NAMES,
  isHumanGate,
  parseRunAgentTargetOverrides,
  parseWorkflowDefinition,
  resolveWorkflowDefinition,
  seedKindAccepts,
  seedKindOf,
  serializeRunAgentTargetOverrides,
  workflowNameIssue,
} from './workflows';

/** As little as an old release may have stored, with a member that this one does not know. */
const bare = {
  id: 'my-flow',
  phases: [
    {
      id: 'only',
      label: 'Only',
      color: 'red',
      steps: [{ id: 'one', name: 'One', agent: 'context', mood: 1 }],
    },
  ],
};

// Each row breaks one demand of the reader. `JSON.stringify` drops the undefined id, whereas the
// colour stays as an empty text, which counts as missing too.
test.each([
  ['nothing', null],
  ['a blank text', '   '],
  ['an empty slot', ' {} '],
  ['no JSON', 'not json'],
  ['a number', '42'],
  ['a list', '[]'],
  ['no id', JSON.stringify({ ...bare, id: undefined })],
  ['no phases', JSON.stringify({ ...bare, phases: [] })],
  ['a phase without a colour', JSON.stringify(bare).replace('red', '')],
  ['a step without an agent', JSON.stringify(bare).replace('"agent":"context",', '')],
])('a stored text with %s is no definition', (_, text) => {
  expect(parseWorkflowDefinition(text)).toBeNull();
  expect(resolveWorkflowDefinition('my-flow', text)).toBeNull();
  // `toBe` asks for the built-in object itself, which an unreadable text must not hide.
  expect(resolveWorkflowDefinition('planner', text)).toBe(WORKFLOW_DEFINITIONS.planner);
});

test('a stored definition outranks the built-in of its name and is read as it stands', () => {
  // The unknown `mood` survives and the absent `retries` is not filled in, because the parsed
  // object is returned without being rebuilt.
  expect(resolveWorkflowDefinition('planner', JSON.stringify(bare))).toEqual(bare);
});

test.each([
  ['  ', 'needs a name'],
  ['sprint', 'reserved'],
  ['__quick__', 'reserved'],
])('a workflow of the user cannot be called "%s"', (name, issue) => {
  expect(workflowNameIssue(name)).toContain(issue);
});

test('what a workflow is started with goes by its definition, so a copy keeps it', () => {
  // "ideas" and "idea" both map to `ideaIds`, so planner and ship look alike here although their
  // kinds differ.
  const accepted = HALVORAN_WORKFLOW_NAMES.map((name) => {
    const kind = seedKindOf(WORKFLOW_DEFINITIONS[name]);
    return [
      name,
      (['taskIds', 'ideaIds', 'findingIds'] as const).filter((field) => seedKindAccepts(kind, field)),
    ];
  });
  expect(Object.fromEntries(accepted)).toEqual({
    planner: ['ideaIds'],
    sprint: ['taskIds'],
    compound: ['findingIds'],
    ship: ['ideaIds'],
    'verify-setup': [],
    launch: [],
  });
  // The id "my-flow" is no built-in name, so the definition takes no seeds.
  expect(seedKindOf(parseWorkflowDefinition(JSON.stringify(bare)))).toBe('none');
});

// Steps that can be read outweigh the name: planner has an approve-plan step, yet a run whose
// steps lack it does not wait. With null the name decides.
test.each([
  ['{"approve-plan":"human"}', 'my-flow', true],
  ['{"epics":"epics"}', 'planner', false],
  [null, 'ship', true],
  ['not json', 'sprint', false],
])('the steps %s of a "%s" run wait for a plan approval: %s', (steps, workflow, isGated) => {
  expect(runIsPlanGated(steps, workflow)).toBe(isGated);
});

test('an override keeps what makes sense, and an explicit "none"', () => {
  const stored = {
    implement: { runtime: 'codex-sdk', model: null, providerModel: 'gpt-x', effort: 'high' },
    tasks: { runtime: 'omp-sdk', model: 'gpt', providerModel: '', effort: 'ultra' },
    epics: { runtime: 'nope' },
    context: 3,
    '': { effort: 'low' },
  };
  const targets = parseRunAgentTargetOverrides(JSON.stringify(stored));
  // Bad fields go one by one: `tasks` keeps its runtime but loses model, provider model and
  // effort. An entry goes entirely when nothing valid is left, when it is no record or when its
  // key is empty.
  expect(targets).toEqual({ implement: stored.implement, tasks: { runtime: 'omp-sdk' } });
  expect(parseRunAgentTargetOverrides(serializeRunAgentTargetOverrides(targets ?? {}))).toEqual(targets);

  for (const text of [null, '', '[]', '{not json', '{"epics":{"runtime":"nope"}}']) {
    expect(parseRunAgentTargetOverrides(text)).toBeNull();
  }
  // Nothing to override is stored as null, also when an agent is listed without any field.
  expect(serializeRunAgentTargetOverrides({})).toBeNull();
  expect(serializeRunAgentTargetOverrides({ implement: {} })).toBeNull();
});

/**
 * Planner and ship begin alike and part at approve-design and approve-designs, which are different
 * ids.
 */
const PLAN = 'context approve-idea expand-spec ui-prototype architecture adversarial-review';
const SPRINT = 'analyze-dependencies execute-tasks sprint-verify sprint-review address-review human-review';

test.each([
  ['planner', `${PLAN} approve-design epics tasks approve-plan`],
  ['sprint', SPRINT],
  ['ship', `${PLAN} approve-designs epics tasks approve-plan materialize-batch ${SPRINT}`],
  ['compound', 'load-sprint extract approve-recommendations write-back human-review'],
  ['verify-setup', 'inspect derive approve-runbook prove human-review'],
  [
    'launch',
    'interview approve-brief architecture ui-prototype adversarial-review ideas approve-ideas expand-spec epics tasks',
  ],
] as const)('the steps of %s', (name, stepIds) => {
  const definition = WORKFLOW_DEFINITIONS[name];
  // Order counts as well as names, so a step that is moved or renamed must be changed in the table
  // too.
  expect(flattenStepIds(definition)).toEqual(stepIds.split(' '));
  // `seedKindOf` goes by this id, so a mismatch would change what the workflow accepts.
  expect(definition.id).toBe(name);
  expect(validateWorkflowDefinition(definition)).toEqual(definition);

  const steps = flattenSteps(definition);
  // `flattenSteps` leaves out the inner steps of a fan-out, so they are added here to have their
  // agents checked.
  const agents = steps.flatMap((step) => [step, ...(step.fanOut?.inner ?? [])]).map((step) => step.agent);
  // The known keys must include every agent used; keys that no step uses are fine.
  expect([...CANONICAL_AGENT_KEYS, 'human']).toEqual(expect.arrayContaining(agents));
  // A question's header holds twelve characters.
  expect(steps.filter(isHumanGate).filter((gate) => (gate.gateHeader ?? gate.name).length > 12)).toEqual([]);
});
