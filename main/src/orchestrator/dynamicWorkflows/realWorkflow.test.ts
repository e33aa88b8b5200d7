/*
 * Plays a whole workflow through a real tracker while a scripted model stands in for the language
 * model. The main conversation takes its answers from a queue: start the workflow, two plain
 * replies, then resume it. Requests from the workflow's own agents are recognised by their text
 * and get a fixed two-block reply. The tracker's list, the stored usage events and the roll-up
 * calls are checked after the first end. The resumed run must then end in the same list entry.
 */
import { expect, onTestFinished, test } from 'vitest';
import { claudeLane } from '../../../../test/agents/claudeLane';
import { eventually } from '../../../../test/builders';
import type { ModelRequest, ScriptedBlock } from '../../../../test/model/scriptedModel';
import { DynamicWorkflowTracker, dynamicWorkflowEvents } from './index';

/**
 * The two agents run one after the other. Their prompts matter, as the model delays its reply to
 * the second and the assertions look for both in the same order.
 */
const script = `export const meta = {
  name: 'look-around',
  description: 'Looks: twice',
  phases: [{ title: 'Look' }],
}
await agent('Look around')
await agent('Take your time')
`;

const callWorkflow = (input: Record<string, unknown>): ScriptedBlock[] => [
  { type: 'tool', name: 'Workflow', input },
];

/** The agents of a workflow say two things in one message. The one that has started it says these, in turn. */
function scenario(answers: ((conversation: string) => ScriptedBlock[] | string)[]) {
  return (request: ModelRequest) => {
    const conversation = JSON.stringify(request.body.messages);
    // Tested before anything is shifted, so a request from a workflow agent never uses up an
    // answer meant for the main conversation. Once the queue is empty, the main conversation just
    // gets "fine".
    if (!conversation.includes('[Workflow harness')) return answers.shift()?.(conversation) ?? 'fine';
    const blocks = ['First.', 'Then.'].map((text) => ({ type: 'text' as const, text }));
    return { blocks, delayMs: conversation.includes('Take your time') ? 400 : 0 };
  };
}

test('a workflow that an agent runs by itself is followed to its end, and again when it is resumed', async () => {
  const fine = () => 'fine';
  const resume = (conversation: string) => {
    // The conversation is JSON text, where a line break shows as a backslash and an n. The path
    // therefore ends at the first backslash.
    const answer = /Script file: ([^\\]+)[^]*?Run ID: (wf_[\w-]+)/.exec(conversation) ?? [];
    return callWorkflow({ scriptPath: answer[1], resumeFromRunId: answer[2] });
  };
  // Handed over as a function because the tracker needs the lane's database and can only be
  // initialised once the lane exists.
  const lane = await claudeLane(scenario([() => callWorkflow({ script }), fine, fine, resume]), {
    workflowTracker: () => DynamicWorkflowTracker.tryGetInstance(),
  });
  const { db, logger, session, chatRunId } = lane;
  db.prepare("UPDATE sessions SET permission_mode = 'ignore'").run();
  const rolledUp: string[] = [];
  const rollupUsage = (_: unknown, runId: string) => rolledUp.push(runId);
  const tracker = DynamicWorkflowTracker.initialize(db, { logger, rollupUsage });
  // The emitter belongs to the module and would keep this test's listener after the test has
  // ended.
  onTestFinished(() => {
    tracker.dispose();
    dynamicWorkflowEvents.removeAllListeners();
  });

  // Collects the task ids seen running. A resumed workflow runs under a new task id, so the set
  // grows to two while the list keeps one entry.
  const tasks = new Set<string>();
  dynamicWorkflowEvents.on('changed', ({ state }) => {
    if (state.status === 'running') tasks.add(state.taskId);
  });

  await lane.chat('begin');
  await eventually(() => tracker.list(session.id)).toMatchObject([{ status: 'completed' }]);
  const [ended] = tracker.list();
  const described = { name: 'look-around', description: 'Looks: twice', phases: [{ title: 'Look' }] };
  expect(ended).toMatchObject({ ...described, totals: { agentCount: 2 } });
  expect(ended?.agents).toMatchObject([
    { status: 'done', promptExcerpt: 'Look around', inputTokens: 10, outputTokens: 5 },
    { status: 'done', promptExcerpt: 'Take your time' },
  ]);
  // One usage event is expected for each agent, in the order of the agents, although each reply
  // has two text blocks.
  const usage = lane.stored(chatRunId).filter(({ type }) => type === 'subagent_usage');
  expect(usage.map(({ payload }) => payload.subagent.agentId)).toEqual(
    ended?.agents.map(({ agentId }) => agentId),
  );
  expect(usage[0]?.payload.message).toMatchObject({ model: 'claude-opus-5-6', usage: { input_tokens: 10 } });
  expect(new Set(rolledUp)).toEqual(new Set([chatRunId])); // the agent and its files may both tell of the end

  // Three requests of the main conversation (the tool call, the reply to its result, the reply to
  // the end) and one from each of the two agents. Only then is "resume" the next answer in the
  // queue.
  await eventually(() => lane.model.requests.length).toBe(5); // the agent has heard of the end
  await lane.chat('again', { isResume: true });
  // The status alone would prove nothing, since it already reads "completed" from the first run.
  // The second task id shows that the resumed run was really seen.
  await eventually(() => [tasks.size, tracker.list().map(({ status }) => status)]).toEqual([
    2,
    ['completed'],
  ]);
});
