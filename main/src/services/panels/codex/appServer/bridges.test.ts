/*
 * Hands made-up server requests straight to the approval bridge, the isolation policy and the
 * store for secret answers, and compares the replies they give. No process or client takes part:
 * `request` adds the shared ids and puts mocks in place of `respond` and `reject`, so a test reads
 * the answer from the recorded calls. `bridge` swaps the person who decides for a function that
 * the test supplies.
 */
import { expect, test, vi } from 'vitest';
import { type ApprovalRequest, CodexAppServerApprovalBridge } from './approvalBridge';
import { handleIsolationRequest } from './isolationPolicy';
import { SecretAnswers } from './secretAnswers';
import type { ServerRequest } from './serverRequests';

const ofItem = { threadId: 't', turnId: 'u', itemId: 'i', startedAtMs: 1 };

/**
 * The given params are spread last and may override the shared ids. Every request carries the id
 * 0, so nothing here may depend on telling two requests apart by their id.
 */
function request<Asked = ServerRequest>(method: ServerRequest['method'], params: object) {
  const respond = vi.fn();
  return { id: 0, method, params: { ...ofItem, ...params }, respond, reject: vi.fn() } as unknown as Asked & {
    respond: typeof respond;
  };
}
const command = (params: object = {}) =>
  request<ApprovalRequest>('item/commandExecution/requestApproval', {
    command: "/bin/bash -lc 'git commit'",
    cwd: '/w',
    environmentId: null,
    ...params,
  });
const permissions = { network: { enabled: true }, fileSystem: null };
const permission = () => request<ApprovalRequest>('item/permissions/requestApproval', { permissions });
const elicitation = (params: object) =>
  request<ApprovalRequest>('mcpServer/elicitation/request', { serverName: 'docs', _meta: null, ...params });
const toolCall = { _meta: { codex_approval_kind: 'mcp_tool_call', tool_name: 'find' } };

function bridge(decide: () => Promise<{ behavior: 'allow' | 'deny' }>) {
  const approvalRouter = { requestApproval: vi.fn(decide), clearPendingForSource: vi.fn() };
  const onError = vi.fn();
  const approvals = new CodexAppServerApprovalBridge({
    ...{ runId: 'run', source: 'approval:a', approvalRouter, onError },
    // Compares with the bare command, while the request holds it wrapped as `/bin/bash -lc 'git
    // commit'`. The test that expects `accept` from a router that denies passes only if the bridge
    // removes the wrapper first.
    isAllowedUnasked: async (line) => line === 'git commit',
    tellReason: async () => {},
  });
  return { approvals, approvalRouter, onError };
}

// The last two columns are the replies to allow and to deny. Granted permissions leave out what
// was null: `fileSystem: null` is asked for, and only `network` comes back. A refusal of
// permissions is an empty grant.
test.each([
  ['a command', () => command({ command: 'rm x' }), { decision: 'accept' }, { decision: 'decline' }],
  [
    'more permissions',
    permission,
    { permissions: { network: { enabled: true } }, scope: 'turn' },
    { permissions: {}, scope: 'turn', strictAutoReview: true },
  ],
  [
    'a tool of another server',
    () => elicitation(toolCall),
    { action: 'accept', content: null, _meta: null },
    { action: 'decline', content: null, _meta: null },
  ],
])('%s is allowed or refused in the words of Codex', async (_, ask, accepted, declined) => {
  for (const [behavior, answer] of [
    ['allow', accepted],
    ['deny', declined],
  ] as const) {
    // Each behavior gets a fresh request and a fresh bridge, so the first recorded call belongs to
    // it alone.
    const asked = ask();
    await bridge(async () => ({ behavior })).approvals.handleServerRequest(asked);
    expect(asked.respond.mock.calls[0]).toEqual([answer]);
  }
});

test('nobody is asked to fill in the form of a tool server, or about a command that needs no leave', async () => {
  const { approvals, approvalRouter } = bridge(async () => ({ behavior: 'deny' }));
  // The third command is the permitted one again, but with extra permissions. That alone sends it
  // to the router, which explains the single call and the `decline`.
  const [form, commit, more] = [elicitation({}), command(), command({ additionalPermissions: permissions })];
  for (const asked of [form, commit, more]) await approvals.handleServerRequest(asked);
  const answers = [form, commit, more].map(({ respond }) => respond.mock.calls[0]?.[0]);
  expect(answers).toMatchObject([{ action: 'cancel' }, { decision: 'accept' }, { decision: 'decline' }]);
  expect(approvalRouter.requestApproval).toHaveBeenCalledOnce();
});

test('the end of a turn withdraws what is open, and only what this agent has asked', async () => {
  // This decision never settles, so the first request stays open until the teardown.
  const { approvals, approvalRouter } = bridge(() => new Promise(() => {}));
  const [open, late] = [command({ command: 'rm x' }), permission()];
  // Not awaited, because the handling may wait for a decision that never comes.
  void approvals.handleServerRequest(open);
  approvals.teardown();
  approvals.teardown();
  // This await would hang if a request that comes after the teardown still waited for the router.
  await approvals.handleServerRequest(late);
  expect(open.respond).toHaveBeenCalledExactlyOnceWith({ decision: 'cancel' });
  expect(late.respond).toHaveBeenCalledOnce();
  expect(approvalRouter.clearPendingForSource).toHaveBeenCalledExactlyOnceWith('run', 'approval:a');
});

test('a run that cannot wait for a person has its request cancelled', async () => {
  const { approvals, onError } = bridge(() => Promise.reject(new Error('not running')));
  const asked = command({ command: 'rm x' });
  await approvals.handleServerRequest(asked);
  expect(asked.respond).toHaveBeenCalledExactlyOnceWith({ decision: 'cancel' });
  expect(onError).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('not running'));
});

// The last column says whether a warning must come back with the answer.
test.each([
  [
    'a tool of the system',
    () => elicitation({ ...toolCall, serverName: 'halvoran' }),
    { action: 'accept' },
    false,
  ],
  ['a tool of another server', () => elicitation(toolCall), { action: 'decline' }, true],
  ['a command', command, { decision: 'decline' }, true],
  ['a question', () => request('item/tool/requestUserInput', { questions: [] }), { answers: {} }, false],
])('an isolated agent that wants %s', (_, ask, answer, isWarnedOf) => {
  const asked = ask();
  const { warning } = handleIsolationRequest(asked);
  expect(asked.respond.mock.calls[0]?.[0]).toMatchObject(answer);
  expect(warning !== undefined).toBe(isWarnedOf);
});

test('the answer to a secret question is stored nowhere', () => {
  const secrets = new SecretAnswers();
  const output = (call_id: string) => ({
    method: 'rawResponseItem/completed',
    params: { threadId: 't', item: { type: 'function_call_output', call_id, output: 'open sesame' } },
  });
  // The question has the itemId `i` from `ofItem`, so only the output whose call_id is `i` may be
  // changed.
  secrets.expect(request('item/tool/requestUserInput', { questions: [{ isSecret: true }] }));
  expect(secrets.redact(output('other'))).toEqual(output('other'));
  // The lookahead refuses `sesame` anywhere in the JSON, and the rest demands that the call id
  // survives in front of the marker.
  expect(JSON.stringify(secrets.redact(output('i')))).toMatch(/^(?!.*sesame).*"call_id":"i".*\[redacted\]/);
});
