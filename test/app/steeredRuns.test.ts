/*
 * Starts real runs over the program's rpc, lets a scripted model play the agents, and checks what
 * a person's steering does: pause, interrupt, restart, cancel, answer, or settle an idea. The
 * scenario of a test decides the model's replies, and arrays such as `heard` keep the requests, so
 * their number and order can be asserted. Three tests start from one agent step followed by a
 * human gate; the last uses the program's planner. Requests arrive in their own time, so a test
 * first polls with `eventually` for the state it needs and then makes its next call.
 */
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { answersToolCall, type Scenario, wantsStructure } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';

/**
 * The callback runs in the browser and cannot close over the test's variables, so its values
 * travel as an argument. A failed creation yields an empty string instead of throwing.
 */
const newSession = (page: Page, projectId: number, branchName: string) =>
  page.evaluate(
    async (request) => {
      const session = await window.desktopApi.sessions.createQuick({ ...request, substrate: 'sdk' });
      return (session.success && session.data?.sessionId) || '';
    },
    { projectId, branchName },
  );

/** A run with one step and a last gate, at which its supervisor has nothing to say. */
async function steppedRun(scenario: Scenario) {
  // Requests for structured output come from the supervisor. They are answered here and never
  // reach the scenario, so they neither count in `heard` nor shift its indexes.
  const program = await agentAtWork((request) =>
    wantsStructure(request) ? 'No opinion.' : scenario(request),
  );
  const { page, rpc, projectId } = program;
  const step = { mcps: [], retries: 0 };
  const steps = [
    { ...step, id: 'make', name: 'Make it', agent: 'implement' },
    { ...step, id: 'look', name: 'Look at it', agent: 'human', human: true },
  ];
  const definition = { id: 'custom', phases: [{ id: 'paint', label: 'Paint', color: '#3b6dd6', steps }] };
  const { id: workflowId } = await rpc.workflows.createCustom.mutate({
    projectId,
    name: 'Paint',
    definition,
  });
  const sessionId = await newSession(page, projectId, 'paint');
  // `start` stays a function, so that a test chooses when the run begins.
  return { ...program, start: () => rpc.runs.start.mutate({ workflowId, projectId, sessionId }) };
}

/** Those of the agents, whichever way they were started. The program itself looks at the folder with git. */
const processesIn = (folder: string) =>
  readdirSync('/proc')
    .filter((entry) => /^\d+$/.test(entry))
    .filter((pid) => {
      // A process can end between the listing and these reads, and some links may not be readable.
      // Both throw, and such a process is simply left out.
      try {
        const isGit = readFileSync(`/proc/${pid}/comm`, 'utf8').trim() === 'git';
        // The working directory is what ties a process to the run. Subfolders count as well, as
        // only the beginning of the path is compared.
        return !isGit && readlinkSync(`/proc/${pid}/cwd`).startsWith(folder);
      } catch {
        return false;
      }
    })
    .map(Number);

test('a run can be paused in mid-turn, goes on, and at its end an agent takes over with what a person says', {
  timeout: 180_000,
}, async () => {
  const heard: string[] = [];
  const { rpc, projectId, start } = await steppedRun(({ body }) => {
    const words = JSON.stringify(body.messages);
    heard.push(words);
    // A conversation keeps its earlier words, so a request with 'And the door' holds 'In green'
    // too. The later text therefore decides between the two replies.
    if (words.includes('In green')) return words.includes('And the door') ? 'The door, too.' : 'It is green.';
    // The request has already been pushed, so a length of 1 means the first one. It hangs for a
    // minute, which keeps the turn open for the pause; the request after the resume gets its reply
    // at once.
    return heard.length === 1 ? { delayMs: 60_000 } : 'Painted.';
  });
  const { runId, worktreePath } = await start();
  const statusOf = async () => (await rpc.runs.get.query({ runId })).status;
  // The pause has to fall into the turn, so the model must have the request first.
  await eventually(() => heard.length).toBe(1);
  expect(await rpc.runs.pause.mutate({ runId })).toEqual({ success: true });
  expect(await statusOf()).toBe('paused');
  // Not polled: the processes must be gone by the time `pause` has answered.
  expect(processesIn(worktreePath)).toEqual([]);
  expect(await rpc.runs.resume.mutate({ runId })).toEqual({ delivered: true });
  const gates = async () =>
    (await rpc.reviewItems.list.query({ projectId, status: 'pending' })).map(({ source }) => source);
  await eventually(gates).toEqual(['gate:human-step:look']);
  // One request came before the pause and one after it. The human step asks the model for nothing.
  expect(heard).toHaveLength(2);

  const said = { runId, text: 'In green, please' };
  // The run stands at its gate with no agent at work, so the words are handed to a new one, and
  // the gate is closed by it.
  expect(await rpc.monitor.send.mutate(said)).toEqual({ delivered: true, handedOver: true });
  await eventually(statusOf).toBe('awaiting_review');
  expect(await gates()).toEqual([]);
  // The third request opens a new conversation: it names the step at which the run stopped, but
  // does not carry the earlier agent's reply.
  expect(heard[2]).toContain('look — Look at it');
  expect(heard[2]).not.toContain('Painted.');
  expect(await rpc.runs.queueInput.mutate({ runId, text: 'And the door' })).toEqual({ delivered: true });
  await eventually(async () => JSON.stringify(await rpc.runs.getMessages.query({ runId }))).toContain(
    'The door, too.',
  );
  // Here the second text went on in the same conversation, since the fourth request includes the
  // answer to the third.
  expect(heard[3]).toContain('It is green.');

  await eventually(statusOf).toBe('awaiting_review');
  expect(await rpc.runs.canAddressReviewFindings.query({ runId })).toEqual({ canAddress: true });
  const answer = { delivered: true, viaChat: true };
  expect(await rpc.runs.addressReviewFindings.mutate({ runId })).toEqual(answer);
  // `heard[4]` is undefined until the fifth request comes, so the poll covers both its arrival and
  // its content.
  await eventually(() => heard[4]).toContain('halvoran_list_run_findings');
});

test('a run hears what a person says in mid-turn, begins anew, and leaves no agent behind', {
  timeout: 180_000,
}, async () => {
  const heard: string[] = [];
  const { rpc, start, git } = await steppedRun(({ body }) => {
    heard.push(JSON.stringify(body.messages));
    // With each reply held for a minute, it is the steering calls that end the turns here.
    return { delayMs: 60_000 };
  });
  const { runId: first, worktreePath, branchName } = await start();
  await eventually(() => heard.length).toBe(1);
  const interruption = { runId: first, text: 'Rather in blue' };
  expect(await rpc.runs.interruptAndSend.mutate(interruption)).toEqual({ delivered: true });
  await eventually(() => heard[1]).toContain('Rather in blue');
  const again = await rpc.runs.cancelAndRestart.mutate({ runId: first });
  // The answer is either a `noOp` with its reason or a new run. This check also narrows the type
  // for the next line.
  if ('noOp' in again) throw new Error(again.reason);
  const { newRunId: runId } = again;
  await eventually(() => heard.length).toBe(3);
  // The new run begins from the start and does not inherit what was said to the first.
  expect(heard[2]).not.toContain('Rather in blue');
  // Proves that an agent works in this folder, which the new run shares with the first. Without
  // it, the check for no processes after the cancel could pass with nothing to find.
  expect(processesIn(worktreePath)).not.toEqual([]);
  expect(await rpc.runs.cancel.mutate({ runId })).toEqual({ success: true });
  expect(processesIn(worktreePath)).toEqual([]);
  expect(await rpc.runs.get.query({ runId })).toMatchObject({ status: 'canceled', outcome: 'canceled' });
  expect((await rpc.runs.get.query({ runId: first })).status).toBe('canceled');
  // Canceling ends the agents but keeps the work: both the worktree and its branch stay.
  expect(existsSync(worktreePath)).toBe(true);
  expect(await git(['branch', '--list', branchName])).toContain(branchName);
  // A second cancel is no error; it reports that the run has already ended.
  expect(await rpc.runs.cancel.mutate({ runId })).toEqual({ noOp: true, reason: 'terminal' });
});

test('a question outlives its agent and the program, and its answer reaches the run', {
  timeout: 180_000,
}, async () => {
  const question = {
    question: 'Which colour?',
    header: 'Colour',
    multiSelect: false,
    options: [] as object[],
  };
  question.options = ['Red', 'Green'].map((label) => ({ label, description: label }));
  const { rpc, projectId, start, restart } = await steppedRun((request) => {
    // The person's answer is looked for before the tool result, so a request that carries both
    // still gets the final words.
    if (JSON.stringify(request.body.messages).includes('Make it green')) return 'It is green.';
    if (answersToolCall(request)) return 'Nobody answered.';
    return [{ type: 'tool', name: 'AskUserQuestion', input: { questions: [question] } }];
  });
  await rpc.config.update.mutate({ defaultExecutionModel: 'orchestrated' });
  const { runId, worktreePath } = await start();
  await eventually(async () => (await rpc.runs.get.query({ runId })).status).toBe('awaiting_input');
  // The run must already be waiting, or there would be no question to outlive the agent. SIGKILL
  // leaves the agent no chance to report its end.
  for (const pid of processesIn(worktreePath)) process.kill(pid, 'SIGKILL');
  // Takes the client as a parameter, because the restart hands out a new one.
  const findGate = async (program: typeof rpc) =>
    (await program.reviewItems.list.query({ projectId, status: 'pending' })).find(
      ({ source }) => source === 'ask-user-question-recovery',
    );
  await eventually(async () => (await findGate(rpc))?.title).toContain('Which colour?');

  const next = await restart();
  // No agent is waiting any more, so the run stands at a gate for review instead of at
  // 'awaiting_input'.
  expect((await next.runs.get.query({ runId })).status).toBe('awaiting_review');
  const { id: reviewItemId } = (await findGate(next))!;
  const answer = { projectId, reviewItemId, answerText: 'Make it green' };
  expect(await next.runs.answerRecoveryGate.mutate(answer)).toEqual({ delivered: true });
  await eventually(async () => JSON.stringify(await next.runs.getMessages.query({ runId }))).toContain(
    'It is green.',
  );
  expect(await findGate(next)).toBeUndefined();
});

test('an idea that is too large for a common plan gets its own, or goes back', {
  timeout: 180_000,
}, async () => {
  const refs: string[] = [];
  const { rpc, page, projectId } = await agentAtWork((request) => {
    // `refs` works as a switch: it is empty until the ideas exist and again once they have been
    // reported. Requests outside that span get plain text, which ends their turn.
    if (answersToolCall(request) || refs.length === 0) return 'The others are planned.';
    // `splice(0)` returns the entries and empties the list in one go, so the two ideas are
    // reported once, as two tool calls in a single reply.
    return refs.splice(0).map((ideaRef) => ({
      type: 'tool',
      name: 'mcp__halvoran__halvoran_report_finding',
      input: {
        kind: 'decision',
        title: 'Too large',
        body: 'Split it',
        payload: { gate: 'idea-size-guard', ideaRef },
      },
    }));
  });
  await rpc.config.update.mutate({ defaultExecutionModel: 'orchestrated' });
  const ideaIds: string[] = [];
  for (const title of ['Sell tea', 'Sell the world', 'Sell the moon']) {
    ideaIds.push((await rpc.tasks.create.mutate({ projectId, entityType: 'idea', title })).taskId);
  }
  // These are the second and third ideas created above; the first stays in the common plan.
  refs.push('IDEA-002', 'IDEA-003');
  const sessionId = await newSession(page, projectId, 'plan');
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId, ideaIds });
  const guards = async () => {
    const items = await rpc.reviewItems.list.query({ projectId, status: 'pending' });
    return items.filter(({ source }) => source === 'gate:human-step:idea-size-guard').map(({ id }) => id);
  };
  await eventually(async () => (await rpc.runs.get.query({ runId })).status).toBe('awaiting_review');
  // Counts on the gates being listed in the order of the reports. The check of `seed_idea_id`
  // against `ideaIds[1]` confirms it for the first.
  const [world = '', moon = ''] = await guards();
  const own = await rpc.runs.separatePlannerForIdea.mutate({ projectId, reviewItemId: world });
  expect(await rpc.runs.get.query({ runId: own.runId })).toMatchObject({
    seed_idea_id: ideaIds[1],
    workflow_id: workflowId,
  });
  expect(await guards()).toEqual([moon]);
  const back = { projectId, reviewItemId: moon };
  expect(await rpc.runs.returnIdeaToBacklog.mutate(back)).toMatchObject({ reviewItemId: moon });
  // A gate can be settled once. This idea has gone back, so a plan of its own is refused.
  await expect(rpc.runs.separatePlannerForIdea.mutate(back)).rejects.toThrow('settled');
  await eventually(async () => (await rpc.runs.get.query({ runId: own.runId })).status).toBe(
    'awaiting_review',
  );
});
