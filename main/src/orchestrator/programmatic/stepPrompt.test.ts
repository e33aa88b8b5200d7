/*
 * Checks the prompts that `composeStepPrompt` makes, contracts included, by looking for telling
 * phrases in the finished text. Most cases take a step from the built-in workflow definitions
 * through `promptOf`, so a renamed step or a changed definition can fail them as well as a changed
 * wording. Several patterns also fix the order of the sections, above all what has to come last.
 * The final test leaves prompts aside and checks which tuned definitions merge tasks into epics.
 */
import { expect, test } from 'vitest';
import { applyTuningPreset } from '../../../../shared/tuning';
import { flattenSteps, type HalvoranWorkflowName } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import type { GateRevision } from './controllerTypes';
import { EarlierAnswers } from './earlierAnswers';
import { composeStepPrompt, definitionMergesDecomposition, type StepPromptInput } from './stepPrompt';

/** The prompt of a step of a built-in workflow, or of a stage of its lanes. */
function promptOf(workflowName: HalvoranWorkflowName, id: string, given: Partial<StepPromptInput> = {}) {
  const steps = flattenSteps(WORKFLOW_DEFINITIONS[workflowName]);
  // Stages of a lane are nested in the `fanOut` of a step, so they are appended to the flat list
  // before the search. An id that is in neither place leaves `step` undefined, and composing the
  // prompt then throws.
  const step = [...steps, ...steps.flatMap(({ fanOut }) => fanOut?.inner ?? [])].find((one) => one.id === id);
  // `given` is spread last, so a case can override the workflow name or the attempt as well.
  return composeStepPrompt({ step: step!, workflowName, attempt: 1, ...given });
}

const threeIdeas = { runOwnedIdeaIds: ['ide_1', 'ide_2', 'ide_3'] };

// A row holds the phrase, the workflow, the steps that must show it, the steps that must not, and
// further input if needed. An empty list leaves its side untested.
test.each<[string, HalvoranWorkflowName, string[], string[], Partial<StepPromptInput>?]>([
  ['## Findings contract (address-review)', 'ship', ['address-review'], ['sprint-review']],
  ['## Compound review-queue discipline', 'compound', ['load-sprint', 'write-back'], []],
  ['## Compound review-queue discipline', 'planner', [], ['context', 'architecture']],
  ['## Idea-size guard (batched run)', 'planner', ['context'], ['tasks'], threeIdeas],
  ['## Idea-size guard (batched run)', 'planner', [], ['context'], { runOwnedIdeaIds: ['ide_1'] }],
  ['## Idea-size guard (batched run)', 'ship', [], ['context'], threeIdeas],
  ['## Decompose everything approved', 'launch', ['ideas', 'expand-spec', 'tasks'], ['epics']],
  ['## Decompose everything approved', 'planner', [], ['tasks']],
  ['## Task decomposition happens at THIS step', 'ship', ['epics'], ['tasks'], { mergedDecomposition: true }],
  ['## Task decomposition happens at THIS step', 'ship', [], ['epics']],
  ['## No design fork on this flow', 'ship', ['context'], ['expand-spec']],
  ['## No design fork on this flow', 'planner', [], ['context']],
  [
    '## Build breaks outside your task',
    'sprint',
    ['implement', 'write-tests', 'task-verify'],
    ['sprint-review'],
  ],
  ["fold it into the IDEA's body", 'planner', ['architecture'], ['ui-prototype']],
  ["atype: 'project-brief'", 'launch', ['architecture', 'ui-prototype', 'interview'], ['adversarial-review']],
  ["atype: 'project-brief'", 'planner', [], ['architecture', 'ui-prototype']],
  ['halvoran_update_task', 'launch', ['expand-spec'], ['ui-prototype', 'architecture']],
  ['re-runs the design steps automatically', 'planner', ['adversarial-review'], []],
  ['the design gate is what routes', 'ship', ['adversarial-review'], []],
  ['`REVIEW: BLOCKING`', 'sprint', ['code-review'], ['implement']],
  ['`VERDICT: FAIL`', 'sprint', ['task-verify', 'sprint-verify'], ['code-review']],
])('"%s" in %s binds %j, not %j', (text, workflowName, bound, free, given) => {
  const isBound = (id: string) => promptOf(workflowName, id, given).includes(text);
  // Both lists are filtered to the steps that show the phrase. Comparing ids instead of booleans
  // makes a failure name the step that is wrong.
  expect([bound.filter(isBound), free.filter(isBound)]).toEqual([bound, []]);
});

// Neither the workflow name nor the step id is a known one here, so the agent alone has to bring
// the contract in.
test('a step of any workflow that addresses the review gets the contract, and the files it must not change', () => {
  const step = { id: 'act-on-review', agent: 'address-review' };
  const paths = ['.halvoran/verify-runbook.json', 'package.json'];
  const prompt = composeStepPrompt({
    step,
    workflowName: 'My flow',
    attempt: 1,
    bootstrapProtectedPaths: paths,
  });
  expect(prompt).toContain("resolution_kind: 'triaged'");
  expect(prompt).toContain('- `package.json`');
  expect(prompt).toContain('Relay this list');
});

test('only a gate note that says more than a verdict reaches the step after the gate', () => {
  const note = (approveRunbookResolution: string) =>
    promptOf('verify-setup', 'prove', { approveRunbookResolution }).includes('Gate note from the human');
  // Case must not matter, and a verdict followed by more words must count as a note.
  expect(['approve', 'Approved', 'revise', 'approve, but skip native-screen'].map(note)).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

test('an agent is told the budget of its own role at the level of the project', () => {
  const at = (id: string, solutionThoroughness?: StepPromptInput['solutionThoroughness']) =>
    promptOf('planner', id, { solutionThoroughness });
  // Without a level the whole section is absent, not merely its budget.
  expect(at('architecture')).not.toContain('# Solution thoroughness');
  // The dot does not match a line break, so the limit has to stand in the first line below the
  // heading.
  expect(at('architecture', 'prototype')).toMatch(/# Solution thoroughness: prototype\n\n.*at most 40 lines/);
  expect(at('architecture', 'prototype')).not.toContain('HAPPY-PATH');
  expect(at('epics', 'prototype')).not.toContain('OVERRIDES');
});

/**
 * The only entry is AR-3, which makes AR-4 the next free id in the last check of the revision
 * test.
 */
const review = '## Blocking\n\n#### AR-3 — No way home';
/**
 * With this source the note merely repeats the ids of the review, so it must not appear again
 * under a heading of its own.
 */
const lap: GateRevision = {
  gateStepId: 'adversarial-review',
  source: 'adversarial-review',
  note: 'AR-3',
  reviewMarkdown: review,
};
const revised = (gateRevision: GateRevision, id = 'expand-spec') => promptOf('planner', id, { gateRevision });

test('a revision quotes the review, and behind it what the supervisor makes of it', () => {
  const address = ['AR-3'];
  // The reason is blank rather than missing, to show that it is trimmed before the fallback text
  // is chosen.
  const setAside = [{ id: 'AR-2', reason: ' ' }];
  const steered = revised({ ...lap, steering: { address, setAside, guidance: 'add a Home button' } });
  // `[^]*` also runs across line breaks, so the match proves the order: first the review, then the
  // claim to outrank it, then the ids with their guidance.
  expect(steered).toMatch(/No way home[^]*outranks the review[^]*ADDRESS `AR-3` \(add a Home button\)\./);
  expect(steered).toContain(
    'SET ASIDE `AR-2` (no reason given): do not spend this lap on them; they are already filed as findings.',
  );
  // The end anchor shows two things: no empty parentheses follow when there is no guidance, and no
  // SET ASIDE line follows when that list is empty.
  expect(revised({ ...lap, steering: { address, setAside: [] } })).toMatch(/ADDRESS `AR-3`\.$/);
  // Steering with two empty lists must read exactly like no steering, without a heading that
  // announces nothing.
  for (const unsteered of [revised(lap), revised({ ...lap, steering: { address: [], setAside: [] } })]) {
    expect(unsteered).not.toMatch(/supervisor|SET ASIDE|## Revision requested/);
  }
  // The reviewer's own step gets other instructions than the design steps, with the numbering
  // carried on from AR-3.
  expect(revised(lap, 'adversarial-review')).toContain('New ones begin with AR-4.');
});

test('what a person wrote at a gate is told with and without a review', () => {
  const asked: GateRevision = { gateStepId: 'approve-design', note: 'Use tabs' };
  // This revision names no `source`, so the note is a person's own words and must be told even
  // when a review is quoted before it.
  for (const gateRevision of [asked, { ...asked, reviewMarkdown: review }]) {
    expect(revised(gateRevision)).toMatch(/## Revision requested\n\nUse tabs$/);
  }
});

test('an agent of a lane learns its task, the files of its lane and why the task came back', () => {
  const answers = new EarlierAnswers();
  const item = { id: 'tsk_1', ref: 'TASK-001' };
  answers.remember({ item }, '## Done\n\n`run` works.\n\n## Files\n\n- `src/a.ts`\n- `src/b.ts`: new');
  // This answer has no "## Files" section, yet its path is expected among the files of the lane.
  answers.remember({ item }, '## Tests\n\n- `src/a.test.ts`: quoting. All pass.');
  // Belongs to another task, so its file must not turn up in the prompt for `tsk_1`.
  answers.remember({ item: { id: 'tsk_2' } }, '## Files\n\n- `src/c.ts`');
  const prompt = promptOf('sprint', 'code-review', {
    item,
    ...answers.recall({ item }),
    loopbackFeedback: '- `src/a.ts:3`: never closed',
  });
  expect(prompt).toMatch(/^# Code review \(id: `code-review`\)\n[^]*`halvoran-code-review`/);
  expect(prompt).toContain('TASK-001 (`tsk_1`)');
  // The line breaks in the pattern pin bare paths: the remarks after `src/b.ts` and
  // `src/a.test.ts` must be gone.
  expect(prompt).toContain('- `src/a.ts`\n- `src/b.ts`\n- `src/a.test.ts`\n');
  expect(prompt).not.toContain('src/c.ts');
  // The reason for the return must close the prompt, behind the task and the contracts.
  expect(prompt).toMatch(/never closed$/);
});

test('a step goes on from what the one before has found, unless it is to revise its own work', () => {
  const answers = new EarlierAnswers();
  answers.remember({}, 'Entries are sorted twice.');
  const told = (gateRevision?: GateRevision) =>
    promptOf('compound', 'extract', { ...answers.recall({}), gateRevision }).includes('sorted twice');
  // The same answer is recalled both times; only the revision keeps it out, because the review
  // takes its place.
  expect([told(), told(lap)]).toEqual([true, false]);
});

test('what is not given leaves no heading behind', () => {
  const blank = {
    taskScope: ' ',
    projectBrief: '',
    runOwnedIdeaIds: [],
    stepGuidance: '',
    contractError: '',
  };
  // Comparing whole prompts catches any trace of a blank value, a stray heading as well as an
  // extra blank line.
  expect(promptOf('planner', 'epics', blank)).toBe(promptOf('planner', 'epics'));
});

test('tasks are made with the epics where a level has no step for them', () => {
  const merges = (flow: HalvoranWorkflowName, level: 'efficient' | 'standard') =>
    definitionMergesDecomposition(applyTuningPreset(WORKFLOW_DEFINITIONS[flow], flow, level));
  expect([merges('planner', 'efficient'), merges('ship', 'efficient')]).toEqual([true, true]);
  // False has two possible causes: the definition still has a step `tasks`, or it has no step
  // `epics` to merge them into.
  expect([
    merges('planner', 'standard'),
    merges('launch', 'efficient'),
    merges('sprint', 'efficient'),
  ]).toEqual([false, false, false]);
});
