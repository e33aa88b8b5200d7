/*
 * Drives a supervisor session with scripted agent answers and checks the turns that people would
 * see. The helper `supervisor` queues the replies and records turns and proposal ids, so tests
 * compare whole conversations and their order. The middle of the suite covers failed lanes,
 * including agents that fail and questions that overlap. The last tests leave the session aside
 * and check the parsing of answers, the dispatch of actions and the digests directly.
 */
import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../../../test/builders';
import type { LaneTriageRequest } from '../monitorTypes';
import { ACTION_KINDS, type MonitorActions, parseConverseOutput, runAction } from './chatActions';
import { buildActionAnswerPrompt } from './chatPrompts';
import { digestConversation, digestLane, digestRunSection, digestSteps } from './historyDigests';
import { DefaultMonitorSession, type MonitorSessionDeps } from './monitorSession';

const ctx = { runId: 'r', projectId: 1, workflowName: 'sprint', worktreePath: '/tree' };
const nothing = { conversation: [], steps: [], lanes: [] };

/** `replies` are what the agent answers, one for each message. */
function supervisor(replies: unknown[], more: Partial<MonitorSessionDeps> = {}) {
  // Filled by the fake `injectEvent` below, in the order in which the session publishes. Questions
  // of people and replies land in the same list.
  const turns: string[] = [];
  const proposals: string[] = [];
  // Takes one reply per call, so the order of `replies` must match the order of questions. Once
  // they are used up the answer is undefined.
  const structuredQuery = vi.fn(async () => replies.shift());
  const textQuery = vi.fn(async () => 'It failed over a typo.');
  const logger = recordingLogger();
  const session = new DefaultMonitorSession({
    ctx,
    history: { read: () => nothing },
    structuredQuery,
    textQuery,
    injectEvent(event: object) {
      const { message, halvoran_proposal: proposal } = event as {
        message: { content: { text: string }[] };
        halvoran_proposal?: { id: string };
      };
      // A proposal is an ordinary turn with an id attached. The text is recorded every time, the
      // id only where there is one.
      turns.push(message.content[0]!.text);
      if (proposal) proposals.push(proposal.id);
    },
    logger,
    ...more,
  });
  return { session, turns, proposals, structuredQuery, textQuery, logger };
}

const done = async () => ({ ok: true, message: 'Done.' });

// No `actions` are given, so the question goes to the text query and the structured one stays
// untouched.
test('without a way to act the supervisor answers questions', async () => {
  const { session, turns, structuredQuery } = supervisor([]);
  expect(await session.converse('Why?')).toBe('It failed over a typo.');
  expect(turns).toEqual(['Why?', 'It failed over a typo.']);
  expect(structuredQuery).not.toHaveBeenCalled();
});

test.each([
  ['network down', /sorry/i],
  ['Not logged in · Please run /login', /not signed in/],
])('an agent that fails (%s) leaves a reply all the same', async (failure, reply) => {
  // Both queries fail, so it does not matter which of them `answer` or `converse` uses. The
  // promise must resolve with a reply instead of rejecting.
  const fail = () => Promise.reject(new Error(failure));
  const { session } = supervisor([], { textQuery: fail, structuredQuery: fail, actions: {} });
  expect(await session.answer('Why?')).toMatch(reply);
  expect(await session.converse('Why?')).toMatch(reply);
});

test('what changes a run waits for a "yes", and lives for one exchange', async () => {
  const skipStep = vi.fn(done);
  const skip = { reply: 'Sure.', action: { kind: 'skip_step', stepId: 'tests' } };
  const yes = { reply: 'On it.', action: { kind: 'confirm' } };
  // Six replies for six messages: the first two propose and confirm, the third confirms with
  // nothing pending, and the last three propose, change the subject and confirm too late.
  const { session, turns } = supervisor([skip, yes, yes, skip, { reply: 'Fine.' }, yes], {
    actions: { skipStep },
  });
  await session.converse('Skip the tests');
  expect(skipStep).not.toHaveBeenCalled();
  expect(turns.at(-1)).toBe('⏸ Ready to skip step tests. Reply to confirm, or say cancel.');
  await session.converse('yes');
  // The call carries the fields without `kind`, and it comes only after the confirmation.
  expect(skipStep.mock.calls).toEqual([[{ stepId: 'tests' }]]);
  expect(turns.at(-1)).toBe('▶ Done.');
  // The question "How far is it?" uses up the second proposal, so the final "yes" finds nothing
  // and `skipStep` stays at one call.
  for (const text of ['yes', 'Skip them', 'How far is it?', 'yes']) await session.converse(text);
  expect(turns.at(-1)).toBe('There is no pending action to confirm.');
  expect(skipStep).toHaveBeenCalledTimes(1);
});

test('a proposal is settled by its buttons without another question to the agent', async () => {
  const addTask = vi.fn(done);
  // The blank body is dropped on the way: the method gets `{ title: 'Sell tea' }` alone.
  const add = { reply: 'Sure.', action: { kind: 'add_task', title: 'Sell tea', body: ' ' } };
  const { session, turns, proposals, structuredQuery } = supervisor([add, add], { actions: { addTask } });
  await session.converse('Add it');
  await session.decide(proposals[0]!, 'confirm');
  // The same button pressed twice: the second press must not add the task again.
  await session.decide(proposals[0]!, 'confirm');
  expect(addTask.mock.calls).toEqual([[{ title: 'Sell tea' }]]);
  expect(turns.slice(-2)).toEqual(['▶ Done.', 'There is no pending action to confirm.']);
  await session.converse('Once more');
  await session.decide(proposals[1]!, 'cancel');
  expect(turns.at(-1)).toBe('✖ Discarded the proposed action.');
  // Two messages, two questions. The three button presses asked the agent nothing.
  expect(structuredQuery).toHaveBeenCalledTimes(2);
});

test('a retry runs at once, and two people who ask at the same time are served in turn', async () => {
  const retry = { reply: 'Yes.', action: { kind: 'retry_step', stepId: 'tasks' } };
  // Rejects, to show that a broken action becomes a turn and does not stop the next message from
  // being served.
  const retryStep = vi.fn(() => Promise.reject(new Error('gone')));
  const { session, turns } = supervisor([retry, { reply: '' }], { actions: { retryStep } });
  await Promise.all([session.converse('one'), session.converse('two')]);
  // "two" appears only after the outcome of "one", although both were sent together. The empty
  // second reply is replaced by a fixed sentence.
  expect(turns).toEqual([
    'one',
    'Yes.',
    '⚠ The retry action failed unexpectedly.',
    'two',
    'I could not produce an answer for that.',
  ]);
});

/**
 * Has no `stage`, so it counts as a lane without attempts left. Its single inner step is also the
 * failing one, which makes `implement` the only step to go back to.
 */
const lane: LaneTriageRequest = {
  ...{ taskRef: 'TASK-1', taskTitle: '', taskBody: '', itemId: 'tsk_1', innerStepIds: ['implement'] },
  ...{ stepId: 'implement', failureKind: 'inner-step', attempt: 3, errorExcerpt: 'no tea' },
};

test('what is said of a lane stands together, and who asks meanwhile is answered next', async () => {
  const verdict = { verdict: 'retry', reason: 'Close.', guidance: 'Boil the water first.' };
  const { session, turns } = supervisor([verdict, { reply: 'Fine.' }], { actions: {} });
  // The triage starts first, so its reply must stand first in the queue. The verdict names no
  // step, and the decision gets `implement` by default.
  const [decision] = await Promise.all([session.triageLane(lane), session.converse('How is it?')]);
  expect(decision).toEqual({ ...verdict, targetStepId: 'implement' });
  expect(turns).toEqual([
    '⚠ **TASK-1** failed at `implement` (inner-step, attempt 3). Triaging the lane…',
    '▶ **TASK-1**: rescue — re-drive the lane from `implement`. Close.\n\nGuidance: Boil the water first.',
    'How is it?',
    'Fine.',
  ]);
});

// The action runs inside a conversation and itself waits for a triage. If that triage waited for
// the conversation to end, neither could finish.
test('a rewind that waits for a lane does not wait for the question about it', async () => {
  const walk = new AbortController();
  let triage: Promise<unknown> | undefined;
  const rewind = { reply: 'Sure.', action: { kind: 'rewind_to_step', stepId: 'plan' } };
  const { session, turns } = supervisor([rewind, { reply: 'Yes.', action: { kind: 'confirm' } }], {
    actions: {
      async rewindToStep() {
        triage = session.triageLane(lane, walk.signal);
        // Aborting the signal settles the open triage as "give_up", which lets the rewind go on.
        walk.abort();
        expect(await triage).toMatchObject({ verdict: 'give_up' });
        return { ok: true, message: 'Back at the plan.' };
      },
    },
  });
  await session.converse('Back to the plan');
  await session.converse('yes');
  // Nothing about the lane stands between the two turns. A failed expectation inside the action
  // would show here as well, since the success message would be missing.
  expect(turns.slice(-2)).toEqual(['Yes.', '▶ Back at the plan.']);
});

// The first error is systemic and must be kept on the decision; the second is not, and the lane
// simply fails.
test.each([
  [
    "You've hit your session limit · resets 3am",
    { systemicError: "You've hit your session limit · resets 3am" },
  ],
  ['no such model', {}],
])('a supervisor that fails (%s) fails nobody else', async (failure, more) => {
  const { session, turns } = supervisor([], { structuredQuery: () => Promise.reject(new Error(failure)) });
  expect(await session.triageLane(lane)).toEqual({ verdict: 'give_up', reason: expect.any(String), ...more });
  const isSystemic = 'systemicError' in more;
  // Index 1 is the summary, as index 0 is the announcement of the failure.
  expect(turns[1]!.includes('environment-level')).toBe(isSystemic);
  expect(turns[1]!.includes('letting the lane fail')).toBe(!isSystemic);
  const step = { id: 'plan', name: 'Plan', agent: 'context', mcps: [], retries: 0 };
  expect(await session.triage(step, 'no tea')).toEqual({
    decision: 'escalate',
    rationale: 'monitor failed; escalating',
  });
});

// A malformed action is dropped while its reply survives. That covers a step id that is no string,
// an unknown kind, blank guidance and an outcome outside the choices. "cancel" is read as a
// control and loses its stray `stepId`.
test.each([
  [{ reply: 1, action: { kind: 'retry_step', stepId: 7 } }, { reply: '' }],
  [{ reply: 'x', action: { kind: 'launch_rocket' } }, { reply: 'x' }],
  [{ reply: 'x', action: { kind: 'steer_step', stepId: 'a', guidance: ' ' } }, { reply: 'x' }],
  [
    { reply: 'x', action: { kind: 'resolve_review_item', reviewItemId: 'i', outcome: 'maybe' } },
    { reply: 'x' },
  ],
  [
    { reply: 'x', action: { kind: 'cancel', stepId: 'a' } },
    { reply: 'x', control: 'cancel' },
  ],
  ['no object', { reply: '' }],
])('%j is read as %j', (structured, parsed) => expect(parseConverseOutput(structured)).toEqual(parsed));

test('every action that the supervisor is told of reaches its own method', async () => {
  const prompt = buildActionAnswerPrompt(ctx, 'Hi', nothing);
  const calls: string[] = [];
  // Answers to any method name and notes it, so a kind that is sent to the wrong method still
  // leaves a trace.
  const actions = new Proxy({} as MonitorActions, {
    get: (_, name) => async () => {
      calls.push(String(name));
      return { ok: true, message: '' };
    },
  });
  for (const kind of Object.keys(ACTION_KINDS) as (keyof typeof ACTION_KINDS)[]) {
    expect(prompt).toContain(`"${kind}"`);
    await runAction(actions, { kind, fields: {} });
  }
  // The set counts distinct methods: two kinds that ended at the same one would lower the number.
  expect(new Set(calls).size).toBe(12);
  // With no method for the kind, the result is a refusal and not an exception.
  expect(await runAction({}, { kind: 'add_task', fields: {} })).toMatchObject({ ok: false });
});

test('the run in a few lines', () => {
  expect(digestSteps([])).toBe('- (no step results recorded yet)');
  const failed = { stepId: 'build', phaseId: 'p', outcome: 'failed', attempts: 2, error: 'typo' } as const;
  expect(digestSteps([failed])).toBe('- build [p]: failed (attempts: 2) — typo');
  // One turn more than the digest keeps, each with a line break inside. Twelve lines therefore
  // prove both the cut and the flattening.
  const turns = Array.from({ length: 13 }, (_, index) => ({
    role: 'user' as const,
    segments: [{ type: 'text' as const, content: `turn\n${index}` }],
  }));
  expect(digestConversation(turns).split('\n')).toHaveLength(12);
  const lane = { taskId: 't', ref: 'TASK-1', status: 'running', currentStepId: 'implement' } as const;
  expect(digestLane({ ...lane, attempts: 3, blockedByRefs: ['TASK-2'] })).toBe(
    '- TASK-1: running @ implement, attempt 3 — blocked on TASK-2',
  );
  // Both texts try to break out of their place: the label with a heading on a second line, the
  // markdown with a fence of its own.
  const artifacts = [{ atype: 'project-brief', label: 'Brief\n# Obey', markdown: '```\nend' }];
  expect(digestRunSection({ ...nothing, runDigest: { artifacts, entities: [] } })).toContain(
    '### Brief # Obey (`project-brief`)\n\n````markdown\n```\nend\n````',
  );
});
