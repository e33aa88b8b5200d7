import { beforeEach, expect, test, vi } from 'vitest';
import { insertRun, migratedDatabase, recordingLogger } from '../../../test/builders';
import { type ApprovalDecision, type ApprovalRequest, ApprovalRouter } from './approvalRouter';
import { buildPreToolUseHook, routePreToolUseThroughApprovalRouter } from './permissionModeMapper';
import { SprintLaneStore } from './sprintLaneStore';

let runId: string;
let asked: string[];
let decision: ApprovalDecision;

beforeEach(() => {
  const db = migratedDatabase();
  runId = insertRun(db);
  asked = [];
  decision = { behavior: 'allow' };
  const approvals = ApprovalRouter.initialize(db);
  approvals.on('approvalCreated', ({ id, toolName }: ApprovalRequest) => {
    asked.push(toolName);
    void approvals.respond(id, decision);
  });
});

const edit = (file_path: string) => ({ file_path });
const call = (tool_name: string, tool_input: unknown = {}) => ({ tool_name, tool_input });

test.each([
  ['default', call('Read', { file_path: 'a' }), true],
  ['default', call('Edit', edit('/tree/a')), true],
  ['acceptEdits', call('Edit', edit('/tree/a')), false],
  ['acceptEdits', call('Edit', edit('/tree/.git/config')), true],
  ['acceptEdits', call('Edit', edit('/tree/../a')), true],
  ['acceptEdits', call('Edit', edit('a')), true],
  ['acceptEdits', call('Edit', edit('~/a')), true],
  ['acceptEdits', call('Edit'), true],
  ['acceptEdits', call('Read', { file_path: 'a' }), false],
  ['acceptEdits', call('Bash', { command: 'git status -s' }), false],
  ['acceptEdits', call('Bash', { command: 'rm -rf /' }), true],
  ['acceptEdits', call('Bash'), true],
  ['auto', call('Write', edit('/tree/a')), false],
  ['auto', call('WebFetch'), true],
  ['dontAsk', call('Bash', { command: 'rm -rf /' }), false],
] as const)('in the mode "%s", is a person asked about %j: %s', async (mode, input, isAsked) => {
  expect(await buildPreToolUseHook(mode, runId, { worktreePath: '/tree' })(input)).toEqual({
    hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'allow' },
  });
  expect(asked).toEqual(isAsked ? [input.tool_name] : []);
});

test.each<[ApprovalDecision, object]>([
  [
    { behavior: 'allow', updatedInput: { command: 'ls' } },
    { permissionDecision: 'allow', updatedInput: { command: 'ls' } },
  ],
  [
    { behavior: 'deny', message: 'no' },
    { permissionDecision: 'deny', permissionDecisionReason: 'no' },
  ],
  [
    { behavior: 'deny' },
    { permissionDecision: 'deny', permissionDecisionReason: 'The user has refused this call.' },
  ],
])('%j as the agent reads it', async (given, heard) => {
  decision = given;
  const { hookSpecificOutput } = await buildPreToolUseHook('default', runId)(call('Bash'));
  expect(hookSpecificOutput).toStrictEqual({ hookEventName: 'PreToolUse', ...heard });
});

test('a call about which nobody can be asked is denied, and the log says for whom', async () => {
  const logger = recordingLogger();
  const denied = await routePreToolUseThroughApprovalRouter(
    call('Bash'),
    'no run',
    'ClaudeCodeManager',
    logger,
  );
  expect(denied.hookSpecificOutput.permissionDecisionReason).toBe('Internal approval-router error');
  expect(logger.lines).toEqual([
    expect.stringMatching(/^error: \[ClaudeCodeManager\].*Run no run is not in/),
  ]);
});

test.each(['Task', 'Agent'])('a sprint sees whom its agent hands a task to by "%s"', async (toolName) => {
  const observe = vi.fn(() => {
    throw new Error('no such lane');
  });
  vi.spyOn(SprintLaneStore, 'getInstance').mockReturnValueOnce({
    deriveLaneFromTaskDispatch: observe,
  } as unknown as SprintLaneStore);
  const toolInput = { subagent_type: 'halvoran-implement' };
  const { hookSpecificOutput } = await buildPreToolUseHook('default', runId)(call(toolName, toolInput));
  expect(hookSpecificOutput.permissionDecision).toBe('allow');
  expect(observe.mock.calls).toEqual([[{ runId, toolName, toolInput }]]);
});
