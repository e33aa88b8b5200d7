/*
 * Checks how ProgrammaticRunHost answers a walk when its collaborators work, fail, are absent or
 * see the run canceled. Most tests build a host through hostOf, whose doubles collect findings,
 * chat turns, gate requests and log lines, then call a host method as a walk would and compare
 * both the returned answer and what was collected. The tests of blocking items go through
 * boundaries, which adds one common log so that the order of listing, resolving, annotating and
 * waiting can be checked. Supervisor answers are scripted.
 */
import { expect, test } from 'vitest';
import { eventually, recordingLogger } from '../../../../test/builders';
import { agentStep, gateStep } from '../../../../test/builders/scriptedWalk';
import { ReviewItemError } from '../reviewItemRouter';
import type { LaneFailure, ReviewLoopRequest, StepContext } from './controllerTypes';
import type { HumanGateRequest, PendingBlockingItem } from './gateTypes';
import { MONITOR_RUN_RESOLVE_CAP, MONITOR_WALK_RESOLVE_CAP } from './hostAdvice';
import { LANE_BUILD_SLOTS_UNAVAILABLE_TITLE, noModalityCard } from './hostCards';
import type { BlockingItemDecision, LaneTriageDecision, LaneTriageRequest, RunMonitor } from './monitorTypes';
import { ProgrammaticRunHost, type ProgrammaticRunHostArgs } from './programmaticRunHost';

const ctx: StepContext = { runId: 'run-1', phaseId: 'p1', stepIndex: 0, attempt: 1 };

/** A host that remembers what it files, says and asks. */
function hostOf(args: Partial<ProgrammaticRunHostArgs> = {}, monitor?: Partial<RunMonitor>) {
  const logger = recordingLogger();
  const findings: { title: string; body: string; category?: string; source?: string }[] = [];
  const turns: string[] = [];
  const gates: HumanGateRequest[] = [];
  // One function serves all three filing channels, so the list keeps their findings in the order
  // of filing, but does not show which channel was used.
  const file = async (finding: { title: string; body: string }) => void findings.push(finding);
  // args is spread last, so a test can replace a default such as the gate, which otherwise
  // approves. Without the second argument the host has no supervisor at all.
  const host = new ProgrammaticRunHost({
    runId: 'run-1',
    projectId: 1,
    reporter: { report: () => {} },
    gate: { resolve: async (request) => (gates.push(request), 'approve') },
    logger,
    injectEvent: (event) => {
      const { message } = event as { message: { content: { text: string }[] } };
      turns.push(message.content[0]!.text);
    },
    fileMonitorFinding: file,
    fileLaneTriageFinding: file,
    fileRunScopedFinding: file,
    monitor: monitor as RunMonitor | undefined,
    ...args,
  });
  return { host, logger, findings, turns, gates };
}

/**
 * Throws at the call instead of returning a rejected promise, so it also catches out callers that
 * would merely handle a rejection.
 */
const fails = () => {
  throw new Error('disk full');
};

test('whatever fails around a run is logged and changes nothing', async () => {
  const { host, logger } = hostOf({
    reporter: { report: fails },
    recordStepResult: fails,
    readAdversarialReview: fails,
    sweepBuildBreaks: fails,
    resolveVerificationPosture: fails,
    laneBuildSlots: { setUnavailableListener: () => {}, prepare: fails } as never,
  });
  host.reportStep('a', 'done');
  host.recordStepResult({ stepId: 'a', phaseId: 'p1', outcome: 'done', attempts: 1 });
  expect(host.readAdversarialReview()).toBeUndefined();
  expect(host.sweepBuildBreaks()).toEqual([]);
  expect(await host.resolveVerificationPosture()).toEqual({ kind: 'available' });
  await host.prepareFanOutEnvironment();
  // Six calls, six lines: no failure is swallowed in silence and none is logged twice. The answers
  // in between are neutral ones that a walk can go on with: undefined, an empty list, available.
  expect(logger.lines).toHaveLength(6);
  expect(logger.lines[0]).toBe('warn: [ProgrammaticRunHost] step report failed (fail-soft)');
});

test('a gate is asked with all that the walk knows, and nothing that it does not', async () => {
  const step = gateStep('approve-design');
  const { host, gates } = hostOf();
  await host.requestHumanGate(step, ctx);
  await host.requestHumanGate(step, {
    ...ctx,
    reviewReportedSinceMs: 5,
    failure: { error: 'no', attempts: 2 },
  });
  const plain = { runId: 'run-1', projectId: 1, step };
  // toEqual overlooks keys that are undefined but not extra ones with a value, so a phaseId or
  // attempt in the request would fail here, as would an onOpened callback without a supervisor.
  expect(gates).toEqual([
    plain,
    { ...plain, reviewReportedSinceMs: 5, failure: { error: 'no', attempts: 2 } },
  ]);
});

test('the supervisor advises at an open gate, in words that name the button', async () => {
  const notes: string[] = [];
  const asked: unknown[] = [];
  const { host, gates, logger } = hostOf(
    {
      listRunReviewItems: fails,
      annotateReviewItem: ({ markdown }) => {
        notes.push(markdown);
        if (notes.length > 1) throw new ReviewItemError('invalid_status', 'answered');
      },
    },
    {
      reviewGateEscalation: async (request) => {
        asked.push(request.reviewItems);
        return { action: 'recommend', choice: 'continue', rationale: 'AR-1 is cosmetic. It costs nothing.' };
      },
    },
  );
  await host.requestHumanGate(gateStep('approve-design'), ctx);
  const open = { reviewItemId: 'rvw_1', title: 'Design', body: '', resumed: false };
  await gates[0]?.onOpened?.(open);
  // The list of review items could not be read, and the supervisor is asked all the same, with an
  // empty one.
  expect(asked).toEqual([[]]);
  // The choice continue is translated into the label of its button, and the first sentence of the
  // rationale moves up to the headline. The whole rationale follows, so that sentence appears
  // twice.
  expect(notes[0]).toBe(
    'Recommended: continue — AR-1 is cosmetic.\nThe button "Approve" does that.\n\nAR-1 is cosmetic. It costs nothing.',
  );
  // A resumed gate whose body already holds a recommendation is not put to the supervisor again:
  // asked stays at 1.
  await gates[0]?.onOpened?.({ ...open, resumed: true, body: '## Supervisor recommendation\n\nApprove.' });
  expect(asked).toHaveLength(1);
  await gates[0]?.onOpened?.(open);
  // The third opening is a fresh one and does lead to a note, which meets the invalid_status
  // error. An item answered in the meantime is no fault, hence debug and not warn.
  expect(logger.lines.at(-1)).toMatch(/^debug: .*annotate/);
});

interface Boundary {
  kind?: PendingBlockingItem['kind'];
  decision: Omit<BlockingItemDecision, 'reviewItemId'>;
  args?: Partial<ProgrammaticRunHostArgs>;
}

/** One boundary between two steps after the other, each with a new item that holds up the run. */
function boundaries({ kind = 'finding', decision, args }: Boundary) {
  const log: string[] = [];
  // Read when a double is called, not when it is built: the first pass sees i1, the second i2,
  // although both use the same host and its counters.
  let count = 0;
  const one = hostOf(
    {
      awaitReviewWritesSettled: async () => void log.push('settled'),
      blockingGate: {
        listPendingBlockingItems: () => {
          log.push('list');
          return [{ id: `i${count}`, kind, source: null, severity: null, title: `Item ${count}`, body: '' }];
        },
        awaitClear: async () => (log.push('wait'), 'proceed'),
      },
      annotateReviewItem: ({ markdown }) => void log.push(`note ${markdown.split('\n')[0]}`),
      resolveReviewItemAsMonitor: ({ reviewItemId }) => void log.push(`resolve ${reviewItemId}`),
      ...args,
    },
    { reviewBlockingItems: async ({ items }) => items.map(({ id }) => ({ reviewItemId: id, ...decision })) },
  );
  const pass = async (signal?: AbortSignal) => {
    count += 1;
    await one.host.awaitBlockingReviewItems('run-1', signal);
  };
  return { ...one, log, pass };
}

const resolve = { action: 'resolve', rationale: 'It is mended.' } as const;
/**
 * What is left of a resolve that the host does not carry out itself: the same answer, written as a
 * recommendation to a person. As the decision has no choice, its action takes that place.
 */
const advice = 'note Recommended: resolve — It is mended.';

test('the supervisor settles findings by itself, as long as it writes that down and does not do it too often', async () => {
  const { log, pass, findings } = boundaries({ decision: resolve });
  await pass();
  expect(log).toEqual(['settled', 'list', 'resolve i1', 'wait']);
  expect(findings).toMatchObject([{ title: 'Supervisor resolve — Item 1', category: 'escalation-resolve' }]);
  // Together with the first pass this makes one more than the cap. If the cap were 2, three passes
  // would give two resolutions and, in the last, a recommendation instead.
  for (let more = 0; more < MONITOR_WALK_RESOLVE_CAP; more += 1) await pass();
  expect(log.filter((entry) => entry.startsWith('resolve'))).toHaveLength(MONITOR_WALK_RESOLVE_CAP);
  expect(log.at(-2)).toBe(advice);
});

// The first three rows cover what settling alone requires: a record that can be filed, a count
// that can be read, and a count below the cap. An item of kind decision belongs to a person even
// when the supervisor says resolve. The last two rows leave no note, since a recommendation has to
// name a choice that the item offers, and a finding offers no approve.
test.each<[string, Boundary, string[]]>([
  ['its record is lost', { decision: resolve, args: { fileMonitorFinding: fails } }, [advice]],
  ['nobody can count', { decision: resolve, args: { countMonitorResolves: fails } }, [advice]],
  [
    'it has done so too often',
    { decision: resolve, args: { countMonitorResolves: () => MONITOR_RUN_RESOLVE_CAP } },
    [advice],
  ],
  [
    'a person is asked',
    { kind: 'decision', decision: { ...resolve, choice: 'approve' } },
    ['note Recommended: approve — It is mended.'],
  ],
  ['it names no button', { kind: 'decision', decision: { action: 'recommend', rationale: 'Hm.' } }, []],
  ['the button is not there', { decision: { action: 'recommend', choice: 'approve', rationale: 'Hm.' } }, []],
])('it only advises when %s', async (_, boundary, notes) => {
  const { log, pass } = boundaries(boundary);
  await pass();
  expect(log).toEqual(['settled', 'list', ...notes, 'wait']);
});

test('what the supervisor says to a canceled run is forgotten', async () => {
  const { log, pass } = boundaries({ decision: resolve });
  // The signal is aborted before the call. The items are still listed and waited for, yet neither
  // a resolution nor a note comes of the answer.
  await pass(AbortSignal.abort());
  expect(log).toEqual(['settled', 'list', 'wait']);
});

test('a failed step is tried again with the words that its next agent will really hear', async () => {
  const guidance: string[] = [];
  const retry = async () => ({ decision: 'retry', rationale: 'a typo', guidance: ' fix it ' }) as const;
  const step = agentStep('implement', { name: 'Implement' });
  const guided = hostOf(
    { setRetryGuidance: (stepId, text) => void guidance.push(`${stepId}: ${text}`) },
    { triage: retry },
  );
  expect(await guided.host.triageFailure(step, ctx, 'no', { retryAvailable: true })).toBe('retry');
  expect(guidance).toEqual(['implement: fix it']);
  expect(guided.findings).toMatchObject([{ title: 'Triage retry — Implement', category: 'triage-retry' }]);
  expect(guided.turns[0]).toContain('Guidance for the retry: fix it');

  // No setRetryGuidance is given here, so the next agent would not get the words, and the message
  // must not claim that it does. The lost finding does not stand in the way of the retry.
  const unguided = hostOf({ fileMonitorFinding: fails }, { triage: retry });
  expect(await unguided.host.triageFailure(step, ctx, 'no', { retryAvailable: true })).toBe('retry');
  expect(unguided.turns[0]).not.toContain('Guidance for the retry');

  const spent = hostOf({}, { triage: retry });
  expect(await spent.host.triageFailure(step, ctx, 'no', { retryAvailable: false })).toBe('escalate');
  expect(spent.turns).toEqual([
    'Step **Implement** exhausted its retries and its retry budget — escalated to the review queue for your decision.',
  ]);

  // A fail from the supervisor is turned into a question to a person, with its opinion in the
  // message. A host without a supervisor escalates as well.
  const hopeless = hostOf({}, { triage: async () => ({ decision: 'fail', rationale: 'wrong idea' }) });
  expect(await hopeless.host.triageFailure(step, ctx, 'no', { retryAvailable: true })).toBe('escalate');
  expect(hopeless.turns[0]).toMatch(/recommends ending the run.*wrong idea/);
  expect(await hostOf().host.triageFailure(step, ctx, 'no', { retryAvailable: true })).toBe('escalate');
});

const failure: LaneFailure = {
  itemId: 't1',
  stepId: 'check',
  attempt: 3,
  failureKind: 'inner-step',
  errorExcerpt: 'red',
  innerStepIds: ['implement', 'check'],
  stage: 'exhausted',
  dependents: ['t2'],
};
const back = { targetStepId: 'implement', guidance: 'mend it', reason: 'close' };
const rescued = { kind: 'rescue', targetStepId: 'implement', guidance: 'mend it' };

// The columns after the name are the answer, the outcome for the lane and the titles of the
// findings. free marks a rescue through a mended environment and is absent from the two other
// rescues. An action that is not on offer, such as reboot, gives the lane up. append_correction
// gives up too, but keeps its guidance in a finding. Acceptance files one finding for itself and
// one per follow-up, here three. systemicError turns a give_up into the outcome systemic, without
// a finding.
test.each<[string, LaneTriageDecision, object, string[]]>([
  [
    'retry',
    { verdict: 'retry', ...back },
    { ...rescued, adjusted: false },
    ['Monitor rescued TASK-1 (inner-step)'],
  ],
  [
    'a changed task',
    { verdict: 'adjust_and_retry', taskBody: 'new text', ...back },
    { ...rescued, adjusted: true },
    ['Monitor rescued TASK-1 (inner-step)'],
  ],
  [
    'a mended environment',
    { verdict: 'fix_environment', action: 'install_dependencies', ...back },
    { ...rescued, adjusted: false, free: true },
    ['Monitor fixed the environment for TASK-1 (install_dependencies)'],
  ],
  ['an unknown action', { verdict: 'fix_environment', action: 'reboot', ...back }, { kind: 'give_up' }, []],
  [
    'advice',
    { verdict: 'append_correction', reason: 'wrong type', guidance: 'use Entry' },
    { kind: 'give_up' },
    ['Monitor diagnosis for TASK-1 (inner-step) — advisory'],
  ],
  [
    'acceptance',
    { verdict: 'accept', reason: 'flaky', followUps: ['one', 'two'] },
    { kind: 'accept', reason: 'flaky' },
    ['Monitor accepted TASK-1 (inner-step)', 'Follow-up for TASK-1: one', 'Follow-up for TASK-1: two'],
  ],
  [
    'release',
    { verdict: 'give_up', reason: 'lost', releaseDependents: true },
    { kind: 'give_up', releaseDependents: true },
    ['Monitor released the lanes waiting on TASK-1'],
  ],
  [
    'a limit of its own',
    { verdict: 'give_up', reason: '', systemicError: 'usage limit reached' },
    { kind: 'systemic', error: 'usage limit reached' },
    [],
  ],
])('the supervisor answers a lost lane with %s', async (_, decision, outcome, titles) => {
  const requests: LaneTriageRequest[] = [];
  const { host, findings } = hostOf(
    {
      readLaneTask: (itemId) => ({
        taskRef: itemId.replace('t', 'TASK-'),
        taskTitle: 'Task',
        taskBody: 'old text',
      }),
      adjustRunTask: async () => ({ ok: true }),
      environmentActions: {
        describe: () => 'no node_modules',
        available: () => ['install_dependencies'],
        missingDependencyDirs: () => [],
        run: async () => ({ ok: true, summary: 'installed', detail: '' }),
      },
    },
    { triageLane: async (request) => (requests.push(request), decision) },
  );
  expect(await host.triageLaneFailure?.(failure)).toEqual(outcome);
  expect(findings.map(({ title }) => title)).toEqual(titles);
  expect(requests[0]).toMatchObject({
    taskRef: 'TASK-1',
    taskBody: 'old text',
    dependents: [{ taskRef: 'TASK-2', taskTitle: 'Task' }],
    environment: { report: 'no node_modules', actions: ['install_dependencies'] },
  });
});

test('a task that nobody may change any more is rescued all the same', async () => {
  const { host, findings, turns } = hostOf(
    { adjustRunTask: () => ({ ok: false, reason: 'That task has already started.' }) },
    { triageLane: async () => ({ verdict: 'adjust_and_retry', taskBody: 'new', ...back }) },
  );
  // Only the change of text is lost, not the rescue; adjusted is false because the task keeps its
  // old body.
  expect(await host.triageLaneFailure?.(failure)).toEqual({ ...rescued, adjusted: false });
  // The finding holds the refusal together with the proposed text, so a person can still make use
  // of it.
  expect(findings[0]?.body).toMatch(/NOT applied.*already started[^]*Proposed \(not applied\) body/);
  expect(turns).toEqual([expect.stringContaining('That task has already started.')]);
});

test('what cannot be accepted is recorded nowhere as accepted', async () => {
  const { host, findings } = hostOf({}, { triageLane: async () => ({ verdict: 'accept', reason: 'fine' }) });
  // acceptUnavailable overrules the supervisor's accept. The empty list below matters as well: a
  // finding about an acceptance would contradict a lane that was given up.
  expect(await host.triageLaneFailure?.({ ...failure, acceptUnavailable: true })).toEqual({
    kind: 'give_up',
  });
  expect(findings).toEqual([]);
});

test.each([
  ['Claude AI usage limit reached|1751234567', 'systemic'],
  ['unexpected token', 'give_up'],
])('a supervisor that fails with "%s"', async (message, kind) => {
  // The text of the error decides: a usage limit would hit other lanes too and counts as systemic,
  // while an unknown message costs just this lane.
  const { host } = hostOf({}, { triageLane: () => Promise.reject(new Error(message)) });
  expect(await host.triageLaneFailure?.(failure)).toMatchObject({ kind });
});

const entry = (id: string) => ({ id, title: id, severity: 'minor' }) as const;
/**
 * AR-1 and AR-2 block, AR-3 does not. That difference decides below what happens to an entry that
 * cannot be filed.
 */
const request: ReviewLoopRequest = {
  stepId: 'adversarial-review',
  loopbackStepId: 'expand-spec',
  round: 2,
  lapsUsed: 1,
  maxLaps: 3,
  reviewMarkdown: '',
  parsed: { blocking: [entry('AR-1'), entry('AR-2')], findings: [entry('AR-3')], prior: [] },
  priorRounds: [],
};
const steering = {
  address: ['AR-1'],
  setAside: [
    { id: 'AR-2', reason: 'taste' },
    { id: 'AR-3', reason: 'copy nit' },
  ],
};

test('what a lap sets aside is filed, or it stays in the lap', async () => {
  const monitor = {
    adviseReviewLoop: async () => ({ verdict: 'loop', rationale: 'worth it', steering }) as const,
  };
  const filed: string[] = [];
  const kept = hostOf(
    { fileSetAsideFinding: ({ entry: { id }, round }) => void filed.push(`${id} ${round}`) },
    monitor,
  );
  expect(await kept.host.adviseReviewLoop(request, ctx)).toMatchObject({ steering });
  expect(filed).toEqual(['AR-2 2', 'AR-3 2']);
  expect(kept.findings).toMatchObject([
    { title: 'Review loop — adversarial-review round 2: loop', category: 'review-loop' },
  ]);
  expect(kept.findings[0]?.body).toMatch(
    /`expand-spec`[^]*Set aside for this round:\n- AR-2: taste\n- AR-3: copy nit/,
  );

  // AR-2 blocks and has no record, so it moves back into address; AR-3 does not block and merely
  // leaves setAside. Otherwise a blocking entry could drop out of the lap without a trace.
  const lost = hostOf({ fileSetAsideFinding: fails }, monitor);
  expect(await lost.host.adviseReviewLoop(request, ctx)).toMatchObject({
    steering: { address: ['AR-1', 'AR-2'], setAside: [] },
  });
  expect(lost.findings[0]?.body).toContain(
    'could not be filed: AR-2 (kept in the lap), AR-3 (dropped from the set-aside list)',
  );

  const late = hostOf({}, monitor);
  expect(await late.host.adviseReviewLoop(request, { ...ctx, signal: AbortSignal.abort() })).toBeUndefined();
  expect(late.findings).toEqual([]);
});

test('a pause says what people can do, and its end that the run goes on', async () => {
  const { host, turns } = hostOf({ systemicGate: { awaitClear: async () => 'retry' } });
  expect(await host.awaitSystemicPause(agentStep('a'), ctx, 'usage limit reached')).toBe('retry');
  expect(turns).toEqual([
    expect.stringMatching(/Run paused.*a[^]*"Retry now"/),
    expect.stringContaining('Resuming'),
  ]);
});

test('missing dependencies are installed before a sprint, and a failure is told', async () => {
  const run = async (ok: boolean) => {
    const one = hostOf({
      environmentActions: {
        describe: () => '',
        available: () => ['install_dependencies'],
        // The folder . is the root and appears as node_modules without a prefix, while web appears
        // as web/node_modules.
        missingDependencyDirs: () => ['.', 'web'],
        run: async () => ({ ok, summary: 'npm ci', detail: 'E404' }),
      },
    });
    await one.host.prepareFanOutEnvironment();
    return one;
  };
  const good = await run(true);
  expect(good.turns).toEqual([
    expect.stringContaining('(node_modules, web/node_modules)'),
    '✔ Dependencies installed (npm ci).',
  ]);
  // A success leaves no finding. With ok false one is filed, and prepareFanOutEnvironment still
  // resolves instead of throwing, so the failed install does not stop its caller.
  expect(good.findings).toEqual([]);
  expect((await run(false)).findings[0]?.title).toBe('Dependency install failed before the sprint started');
});

test('people hear once that tasks may share a build folder', async () => {
  // Does nothing until the host registers its listener through setUnavailableListener, which has
  // to happen by the time hostOf returns. A host that did not register would leave the findings
  // empty, and the wait below would fail.
  let tell = (_reason: string) => {};
  const laneBuildSlots = {
    setUnavailableListener: (listener: typeof tell) => void (tell = listener),
  } as never;
  const { findings, turns } = hostOf({ laneBuildSlots });
  tell('disk full');
  await eventually(() => findings.map(({ title }) => title)).toEqual([LANE_BUILD_SLOTS_UNAVAILABLE_TITLE]);
  expect(findings[0]?.body).toContain('some or all of this run');
  expect(turns[0]).toMatch(/Lane build slots unavailable.*Some or all lanes may run without one/);
});

test('a reason from elsewhere cannot leave its block nor fill the inbox', () => {
  const { body } = noModalityCard('run-1', `${'x'.repeat(3000)}`);
  expect(body).toContain('… (truncated, 3000 chars total)');
  // The two matches are the fence around the reason. Four backticks left as they are would add a
  // third match and could close the block early.
  expect(noModalityCard('run-1', 'a ```` b').body.match(/```/g)).toHaveLength(2);
});
