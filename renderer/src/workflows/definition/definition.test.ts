/*
 * Runs the edits on the shipped sprint workflow and checks what comes out through the drawn parts,
 * the change in words and the refusals. All tests share the one `sprint` object, which works
 * because every edit answers a changed copy. The expected lists spell out sprint's own steps and
 * their order, so a change to that shipped definition has to be followed here.
 */
import { expect, test } from 'vitest';
import { flattenStepIds, type WorkflowDefinition } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { changeInWords, isSameDefinition, partsOf, putBack } from './comparison';
import { addStep, beginPart, changeStep, configureAgent, joinPart, moveStep, removeStep } from './edits';
import { refusalsOf } from './refusals';

const { sprint } = WORKFLOW_DEFINITIONS;

/** "Verify: sprint-verify new, sprint-review gone" */
const drawn = (now: WorkflowDefinition, saved = sprint): string[] =>
  partsOf(now, saved).map(
    ({ phase, rows }) =>
      `${phase.label}: ${rows.map(({ step, state = '' }) => `${step.id} ${state}`.trim()).join(', ')}`,
  );

/** As the screen does it, where a button that cannot be pressed is grey. */
const edited = (result: WorkflowDefinition | null): WorkflowDefinition => result ?? expect.fail('refused');

test('what was taken out stands where it was until it is put back, its part included', () => {
  // Taking out `analyze-dependencies` empties Plan, and a part without steps is dropped, so
  // `partsOf` has to bring back the whole part as well as the step.
  const without = ['analyze-dependencies', 'sprint-verify', 'sprint-review'].reduce(
    (now, stepId) => edited(removeStep(now, { stepId })),
    sprint,
  );
  expect(drawn(without)).toEqual([
    'Plan: analyze-dependencies gone',
    'Execute: execute-tasks',
    'Verify: sprint-verify gone, sprint-review gone, address-review, human-review',
  ]);
  expect(changeInWords(partsOf(without, sprint))).toBe('3 steps removed');

  // Put back in another order than they were taken out, so each place must come from the saved
  // order. `sprint-verify` returns last and still lands in front of `sprint-review`, since no
  // saved step stands before it in its part.
  const gone = ['sprint-review', 'analyze-dependencies', 'sprint-verify'];
  const back = gone.reduce((now, stepId) => putBack(partsOf(now, sprint), now, stepId), without);
  expect(isSameDefinition(back, sprint)).toBe(true);
});

test('a step is new, or changed when its agent runs on something else', () => {
  const { definition } = addStep(sprint, { stepId: 'sprint-review' }, 'Tidy up');
  // `write-tests` works inside the line of `execute-tasks`, so that step counts as changed
  // although none of its own fields were touched.
  const now = configureAgent(definition, 'write-tests', { model: 'haiku' });
  expect(drawn(now)).toEqual([
    'Plan: analyze-dependencies',
    'Execute: execute-tasks changed',
    'Verify: sprint-verify, sprint-review, tidy-up-step new, address-review, human-review',
  ]);
  expect(changeInWords(partsOf(now, sprint))).toBe('1 step added, 1 changed');
  // An undefined model is taken away, and a config with nothing left in it goes too, so no empty
  // entry remains to make the definitions differ.
  expect(isSameDefinition(configureAgent(now, 'write-tests', { model: undefined }), definition)).toBe(true);
});

test('a step walks from part to part, and whatever no longer fits says so where it stands', () => {
  const up = edited(moveStep(sprint, { stepId: 'address-review' }, -1));
  // The numbers only count two more rounds. With the move above, the step passes `sprint-review`,
  // then `sprint-verify`, and from the front of Verify it crosses to the end of Execute.
  const across = [1, 2].reduce((now) => edited(moveStep(now, { stepId: 'address-review' }, -1)), up);
  expect(flattenStepIds(across).slice(0, 3)).toEqual([
    'analyze-dependencies',
    'execute-tasks',
    'address-review',
  ]);
  // `human-review` did not move itself; it is refused because its `loopback` now points into
  // another part.
  expect(refusalsOf(across)).toEqual([
    {
      address: { stepId: 'human-review' },
      field: 'loopback',
      sentence: '“Address review” belongs to Execute. Choose a step in Verify, or none.',
    },
  ]);
  // The first step of the first part has no neighbour to go to, hence null.
  expect(moveStep(sprint, { stepId: 'analyze-dependencies' }, -1)).toBeNull();

  const nameless = changeStep(sprint, 'execute-tasks', { name: '' });
  expect(refusalsOf(nameless)).toMatchObject([{ address: { stepId: 'execute-tasks' }, field: 'name' }]);
  const line = edited(removeStep(sprint, { stepId: 'execute-tasks', innerId: 'implement' }));
  // Each refusal carries the `innerId`, so it can be shown at the step of the line and not merely
  // at `execute-tasks`.
  expect(refusalsOf(line).map(({ address }) => address?.innerId)).toEqual([
    'write-tests',
    'code-review',
    'task-verify',
    'visual-verify',
  ]);
});

test('no name that a person thinks of becomes an id that runs treat in a special way', () => {
  const first = addStep(sprint, { stepId: 'sprint-verify' }, 'Human review');
  const second = addStep(first.definition, first.address, 'Human review');
  // The new step id is compared with those of all parts, so the same name gets "-2". In the third,
  // only a-z and 0-9 survive: "überprüfen!" leaves "berpr" and "fen", and "step" is added.
  const third = addStep(second.definition, { stepId: 'execute-tasks', innerId: 'implement' }, 'Überprüfen!');
  expect([first.address, second.address, third.address]).toEqual([
    { stepId: 'human-review-step' },
    { stepId: 'human-review-step-2' },
    { stepId: 'execute-tasks', innerId: 'berpr-fen-step' },
  ]);
  expect(refusalsOf(third.definition)).toEqual([]);
});

test('a part that was begun can be joined again', () => {
  // `address-review` and all behind it go to a part with the id `mend-step`. Both count as changed
  // because a step is compared together with the id of its part.
  const split = beginPart(sprint, 'address-review', 'Mend');
  expect(drawn(split).slice(2)).toEqual([
    'Verify: sprint-verify, sprint-review',
    'Mend: address-review changed, human-review changed',
  ]);
  expect(refusalsOf(split)).toEqual([]);
  // Joining keeps the id, label and colour of the earlier part, so nothing of "Mend" is left.
  expect(isSameDefinition(joinPart(split, 'mend-step'), sprint)).toBe(true);
});
