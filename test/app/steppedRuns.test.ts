/*
 * Lets the program lead its planner workflow through several agents and checks the order of the
 * steps, the gates between them and the supervisor's part in a failure. `planAtWork` starts the
 * run, the scripted model replies according to the step id found in each prompt, and the tests
 * read or resolve the gate that is open. The first test plays a person who revises, approves and
 * rejects; the second lets a step fail until it is given guidance. Gates open only after agents
 * have finished, hence the long polls.
 */
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { answersToolCall, type Scenario, wantsStructure } from '../model/scriptedModel';
import { agentAtWork } from './agentAtWork';

/**
 * Prompts name their step in the form (id: `context`), which gives 'context' here. A text without
 * such a mark gives undefined.
 */
const stepOf = (text: string) => /\(id: `([\w-]+)`\)/.exec(text)?.[1];

/** For what comes only after several agents have worked one after the other. */
function afterSomeTurns<Value>(read: () => Value) {
  // Returns the poll itself, so the caller must chain a matcher to it and await that.
  return expect.poll(read, { interval: 50, timeout: 120_000 });
}

/** A plan under way, and the question that it has stopped at. */
async function planAtWork(scenario: Scenario) {
  const { page, rpc, projectId } = await agentAtWork(scenario);
  const sessionId = await page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'plan', substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  const { runId } = await rpc.runs.start.mutate({ workflowId, projectId, sessionId });
  const openGate = async () => {
    const items = await rpc.reviewItems.list.query({ projectId, status: 'pending' });
    // Notes that do not block are pending items too, and are passed over. With no gate open the
    // result is undefined.
    return items.find(({ kind, blocking }) => kind === 'decision' && blocking);
  };
  return { rpc, projectId, runId, openGate };
}

test('the program leads a plan from step to step, waits at its gates and does again what is sent back', {
  timeout: 300_000,
}, async () => {
  const steps: { step: string; prompt: string }[] = [];
  const { rpc, projectId, runId, openGate } = await planAtWork((request) => {
    const prompt = JSON.stringify(request.body.messages);
    const step = stepOf(prompt);
    // A request that names no step is answered but not recorded, so that `steps` lists just the
    // work on steps.
    if (step) steps.push({ step, prompt });
    return step === 'adversarial-review' ? '## Blocking\n\nNone.\n\nREVIEW: CLEAN' : 'done';
  });

  const answer = async (
    gate: string,
    decision: { outcome: 'approve' | 'revise' | 'reject'; resolution?: string },
  ) => {
    // The same gate can open twice, as 'approve-idea' does below, so each answer waits for a gate
    // to be open and reads its id afresh.
    await afterSomeTurns(async () => (await openGate())?.source).toBe(`gate:human-step:${gate}`);
    expect((await rpc.runs.get.query({ runId })).status).toBe('awaiting_review');
    const { id: reviewItemId } = (await openGate())!;
    await rpc.reviewItems.resolve.mutate({ projectId, reviewItemId, ...decision });
  };
  // Revising repeats the work before the gate with the given words, approving moves on, and
  // rejecting stops the plan.
  await answer('approve-idea', { outcome: 'revise', resolution: 'use tabs' });
  await answer('approve-idea', { outcome: 'approve' });
  await answer('approve-design', { outcome: 'reject' });
  await eventually(async () => (await rpc.runs.get.query({ runId })).status).toBe('awaiting_review');

  const design = ['expand-spec', 'ui-prototype', 'architecture', 'adversarial-review'];
  // 'context' stands twice because of the revision; the four design steps ran once each before the
  // rejected gate.
  expect(steps.map(({ step }) => step)).toEqual(['context', 'context', ...design]);
  // The person's words reach the repeated step alone: of six prompts, just the second has them.
  expect(steps.map(({ prompt }) => prompt.includes('use tabs'))).toEqual([
    false,
    true,
    ...design.map(() => false),
  ]);
  // The capitals differ from the 'use tabs' that was sent, so the search has to ignore case.
  const asked = { runId, stepId: 'context', words: 'use TABS' }; // shown where it was heeded
  expect(await rpc.runs.findInTranscript.query(asked)).toHaveLength(1);
  expect(await openGate()).toBeUndefined();
  const { stepStates } = await rpc.runs.getPhaseState.query({ runId });
  expect(stepStates.filter(({ status }) => status === 'failed')).toEqual([]);
  expect(stepStates.find(({ status }) => status === 'rejected')?.stepId).toBe('approve-design'); // which stops it
});

test('the supervisor grants a failed step one more agent, who is told what to do differently, and advises at the gate', {
  timeout: 300_000,
}, async () => {
  const guidance = 'Read garden/tea.md first: the idea is described there.';
  const { rpc, projectId, runId, openGate } = await planAtWork((request) => {
    const prompt = JSON.stringify(request.body.messages);
    // Structured requests are the supervisor's, and it is asked for two things: a recommendation
    // at a gate, or a decision on a failed step. The prompt tells which.
    if (wantsStructure(request)) {
      // The supervisor's own tool call comes back as a further request; plain text ends its turn.
      if (answersToolCall(request)) return 'done';
      const input = prompt.includes('The run waits for a person')
        ? { action: 'recommend', choice: 'approve', rationale: 'Tea sells. People ask for it.' }
        : { decision: 'retry', rationale: 'It looked in the wrong place.', guidance };
      return [{ type: 'tool', name: 'StructuredOutput', input }];
    }
    // The step fails for as long as its prompt lacks the guidance, so repeating it unchanged
    // cannot succeed.
    if (stepOf(prompt) !== 'context' || prompt.includes(guidance)) return 'done';
    return { error: { status: 400, type: 'invalid_request_error', message: 'No idea in sight' } };
  });
  // The pattern wants a line break right after 'Tea sells.', so only the first sentence of the
  // rationale stands on that line.
  await afterSomeTurns(openGate).toMatchObject({
    source: 'gate:human-step:approve-idea',
    body: expect.stringMatching(/Supervisor recommendation\n+Recommended: approve — Tea sells\.\n/),
  });
  const turns = await rpc.runs.listTurns.query({ runId });
  expect(turns.map(({ stepId }) => stepId)).toEqual(['context', 'context', 'context']); // one of them by itself
  // Asks without a status, so the note is found whether or not it is still pending.
  const notes = await rpc.reviewItems.list.query({ projectId });
  expect(notes.map(({ title }) => title)).toContain('Triage retry — Get context');
});
