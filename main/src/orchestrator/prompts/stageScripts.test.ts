/*
 * Renders fan-out stages to script text and then runs that text with agents that a `judge`
 * function plays, so the behaviour of the generated program is tested and not its wording.
 * `runScript` supplies what the script expects from its host and hands back both its results and
 * the prompts in the order of the calls. The sprint scripts are rendered once for the whole
 * module, which is fine since every run of a script builds its own state.
 */
import { expect, test } from 'vitest';
import { flattenSteps, type WorkflowStep } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { renderFanOutBatchScripts, segmentFanOutInner, slugSegment } from './stageScripts';

interface AgentCall {
  label: string;
  agentType: string;
}

/** Runs a script as Claude Code does; `judge` plays the agents. */
async function runScript(content: string, args: unknown, judge: (call: AgentCall) => unknown) {
  const prompts: string[] = [];
  const agent = async (prompt: string, call: AgentCall) => {
    prompts.push(prompt);
    return judge(call);
  };
  const parallel = (thunks: (() => unknown)[]) => Promise.all(thunks.map((thunk) => thunk()));
  // The constructor of async functions is no global, so it is taken from an instance. A plain
  // `Function` would reject the `await` at the top of the script.
  const AsyncFunction = (async () => {}).constructor as FunctionConstructor;
  // `export` is a syntax error inside a function body. Without the `m` flag, the pattern can match
  // only at the very start of the text.
  const script = new AsyncFunction('args', 'agent', 'parallel', 'log', content.replace(/^export /, ''));
  return { results: await script(args, agent, parallel, () => {}), prompts };
}

const sprintScripts = renderFanOutBatchScripts('sprint', flattenSteps(WORKFLOW_DEFINITIONS.sprint));
const items = [{ id: 'TASK-1', brief: 'Build it' }];

test('an item that a review sends back goes through the stages again, with what was found', async () => {
  expect(sprintScripts.map(({ name }) => name)).toEqual(['sprint-execute-tasks-implement']);
  const called: string[] = [];
  const { results, prompts } = await runScript(sprintScripts[0]!.content, items, ({ agentType }) => {
    const isFirstReview = agentType === 'halvoran-code-review' && !called.includes(agentType);
    called.push(agentType);
    return { passed: !isFirstReview, report: isFirstReview ? 'Close the file.' : 'Fine.', files: ['a.ts'] };
  });
  const round = ['halvoran-implement', 'halvoran-write-tests', 'halvoran-code-review'];
  expect(called).toEqual([...round, ...round, 'halvoran-task-verify']);
  // Calls 0 to 2 are the first round, so 3 is the implementer again and 4 the test writer. The
  // findings reach only the stage that the item returns to, while the files stay, each named once.
  expect(prompts[3]).toContain('Build it');
  expect(prompts[3]).toContain('Files touched so far:\na.ts');
  expect(prompts[3]).toContain('Sent back with this:\nClose the file.');
  expect(prompts[4]).not.toContain('Close the file.');
  expect(results).toMatchObject([{ id: 'TASK-1', passed: true, files: ['a.ts'] }]);
});

test('an item that keeps failing, or whose agent was stopped, comes back unfinished', async () => {
  const run = (judge: () => unknown) => runScript(sprintScripts[0]!.content, items, judge);
  const stopped = { id: 'TASK-1', passed: false, stoppedAt: 'implement', goBackTo: 'implement' };
  const failing = await run(() => ({ passed: false, report: 'No.', files: [] }));
  expect(failing.results).toMatchObject([stopped]);
  // One first attempt and three loopbacks: the stage leads back to itself until the limit is
  // reached.
  expect(failing.prompts).toHaveLength(4);
  expect((await run(() => null)).results).toMatchObject([stopped]);
  const overBudget = () => {
    throw new Error('The budget is spent.');
  };
  expect((await run(overBudget)).results).toMatchObject([stopped]);
});

test('a name that a user has given never becomes program text', async () => {
  const name = `Don't"\`\${process.exit()}\n*/ \u2028`;
  const inner = [{ id: 'write', name, agent: `writer'` }];
  const step: WorkflowStep = { id: 'pages', name, agent: 'implement', fanOut: { over: 'pages', inner } };
  const [script, ...others] = renderFanOutBatchScripts('../../My Flow', [step, { ...step, id: '***' }]);
  expect([script?.name, others]).toEqual(['my-flow-pages-write', []]);
  const labels: string[] = [];
  // The judge answers undefined, which counts as no outcome, so the item ends after one call and
  // leaves one label.
  await runScript(script!.content, items, ({ label }) => void labels.push(label));
  expect(labels).toEqual([`${name}: TASK-1`]);
});

test('a firm gate stands between the stages that are run together', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, agent: id }));
  const gate = { id: 'gate', agent: 'gate', firmGate: true };
  expect(segmentFanOutInner([a!, gate, b!, c!])).toEqual([
    { kind: 'batch', steps: [a] },
    { kind: 'gate', step: gate },
    { kind: 'batch', steps: [b, c] },
  ]);
  expect(['write_tests', ' -Weird- ', '../../etc/passwd', '***', 'x'.repeat(200)].map(slugSegment)).toEqual([
    'write-tests',
    'weird',
    'etc-passwd',
    '',
    'x'.repeat(40),
  ]);
});
