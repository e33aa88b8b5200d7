/*
 * Follows a tool call over the agent socket: who the caller is, which tools it is offered, which
 * run states close them, how arguments are checked and how failures are told. `socketWithTool`
 * registers a probe under the name of a real tool, and its default handler echoes the arguments
 * and the caller, so a test sees exactly what a handler receives. The registry belongs to the
 * module, not to a socket, but registering the name again replaces the probe of the test before.
 */
import type Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { HALVORAN_MCP_TOOL_NAMES } from '../../../../shared/agents';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { insertRun, migratedDatabase, projectWithSession } from '../../../../test/builders';
import { agentSocket } from '../../../../test/builders/agentSocket';
import type { AgentCaller, AgentCallerKind } from './agentCaller';
import { requestTypeOf, toolNameOf } from './frames';
import { type AgentTool, registerAgentTool } from './toolRegistry';

const TOOL = 'halvoran_get_run';

/** A socket with one tool, which answers with whom and what it was called. */
async function socketWithTool(tool: Partial<AgentTool> = {}) {
  const db = migratedDatabase();
  // The overrides are spread last, so a test can replace each of these defaults, the handler
  // included.
  registerAgentTool({
    name: TOOL,
    callers: ['flow', 'chat', 'assistant'],
    access: 'read',
    description: 'Says who calls.',
    input: z.object({}),
    handler: (args, caller) => ({ args, caller }),
    ...tool,
  });
  return { db, ...(await agentSocket(db)) };
}

/** The chat of a session that works on the design of an idea. */
function designRun(db: Database.Database): string {
  const { session } = projectWithSession(db);
  // The idea on the session is what makes the caller of a `__quick__` run a "design" caller.
  // Without it the kind is "chat".
  db.prepare(`UPDATE sessions SET design_idea_id = 'ide_1' WHERE id = ?`).run(session.id);
  return insertRun(db, { workflow: '__quick__', session_id: session.id });
}

test('the caller follows from its run, whatever the call says', async () => {
  const { db, callTool } = await socketWithTool();
  const { project, session } = projectWithSession(db);
  const ofSession = { project_id: project.id, session_id: session.id };
  const callerOf = async (runId: string, client?: string) =>
    (await callTool<{ caller: AgentCaller }>(runId, TOOL, {}, client)).caller;

  const flow = insertRun(db, { ...ofSession, workflow: 'planner', worktree_path: '/own' });
  // `toEqual` pins the whole caller, so a new field has to be added here too. The limit of 45,000
  // goes with a call made as "claude-code"; the call below that names no client gets 10,000.
  expect(await callerOf(flow, 'claude-code')).toEqual({
    kind: 'flow',
    runId: flow,
    programmatic: false,
    projectId: project.id,
    sessionId: session.id,
    worktreePath: '/own',
    workflowName: 'planner',
    actor: 'agent:planner',
    maxAnswer: 45_000,
    spawnKey: '',
  });
  // The snapshot maps each step to who does it, and the actor follows the current step: "build"
  // gives "agent:implement". For "gate", which is mapped to "human", the actor is "agent:sprint"
  // and not "agent:human".
  const steps = {
    execution_model: 'programmatic',
    steps_snapshot_json: '{"build":"implement","gate":"human"}',
  };
  const walked = insertRun(db, { ...steps, current_step_id: 'build' });
  expect(await callerOf(walked)).toMatchObject({
    programmatic: true,
    actor: 'agent:implement',
    maxAnswer: 10_000,
    spawnKey: '',
  });
  expect(await callerOf(insertRun(db, { ...steps, current_step_id: 'gate' }))).toMatchObject({
    actor: 'agent:sprint',
  });
  const chat = insertRun(db, { ...ofSession, workflow: '__quick__' });
  // This run was inserted without a worktree and gets that of its session, while the flow run
  // above keeps its own.
  expect(await callerOf(chat)).toMatchObject({
    kind: 'chat',
    actor: 'agent:chat',
    worktreePath: session.worktree_path,
  });
  expect(await callerOf(designRun(db))).toMatchObject({ kind: 'design', actor: 'agent:chat' });
  // No run was inserted under this id. The id itself marks an assistant, which has no project.
  expect(await callerOf('agent:thread')).toMatchObject({ kind: 'assistant', projectId: null });
});

test.each<[AgentCallerKind[], string[]]>([
  [['flow'], ['flow']],
  [['chat'], ['chat', 'design']],
  [['design'], ['design']],
  [['assistant'], ['assistant']],
])('a tool for %s is there for nobody else', async (callers, expected) => {
  const { db, callTool, connect } = await socketWithTool({ callers });
  const runs = {
    flow: insertRun(db),
    chat: insertRun(db, { workflow: '__quick__' }),
    design: designRun(db),
    assistant: 'agent:thread',
  };
  // Listing and calling are recorded apart, because a tool that is missing from a caller's list
  // must also refuse that caller when it is called by name.
  const listed: string[] = [];
  const served: string[] = [];
  for (const [kind, runId] of Object.entries(runs)) {
    const answer = await connect(runId).ask({ type: 'mcp-list-tools' });
    if (JSON.stringify(answer).includes(TOOL)) listed.push(kind);
    // The code of the refusal is checked as well, so a call that fails for another reason does not
    // pass as a tool that is not offered.
    await callTool(runId, TOOL).then(
      () => served.push(kind),
      (error: Error) => expect(error.message).toMatch(/^not_available: /),
    );
  }
  expect([listed, served]).toEqual([expected, expected]);
});

test.each<[AgentTool['access'], RunStatus[]]>([
  ['read', ['running', 'awaiting_review', 'completed', 'failed', 'canceled']],
  ['report', ['running', 'awaiting_review', 'completed']],
  ['write', ['running', 'awaiting_review']],
])('a tool that may %s works as long as the run allows it', async (access, expected) => {
  const { db, callTool } = await socketWithTool({ access });
  const served: RunStatus[] = [];
  // The statuses come in the order of the expected lists, since the comparison at the end heeds
  // order.
  for (const status of ['running', 'awaiting_review', 'completed', 'failed', 'canceled'] as const) {
    await callTool(insertRun(db, { status }), TOOL).then(
      () => served.push(status),
      (error: Error) => expect(error.message).toMatch(/^run_not_active: /),
    );
  }
  expect(served).toEqual(expected);
});

test('arguments keep their names and values, and never become part of the frame', async () => {
  const input = z.object({
    step_id: z.enum(['context', 'interview']).optional(),
    run_id: z.string().optional(),
    token: z.string().optional(),
    payload: z.looseObject({}).optional(),
  });
  const { db, callTool, connect } = await socketWithTool({ input, upfront: true });
  const runId = insertRun(db);
  // `run_id` is named like something the frame carries itself, and `payload` mixes both spellings,
  // to show that names below the top level are left alone.
  const args = {
    step_id: 'context',
    run_id: 'another',
    token: 'x',
    payload: { snake_case: { camelCase: 1 } },
  };
  // The handler gets "another" as a plain argument, while the caller still has the run of the
  // connection.
  expect(await callTool(runId, TOOL, args)).toMatchObject({ args, caller: { runId } });

  const refused = (wrong: Record<string, unknown>) => callTool(runId, TOOL, wrong);
  await expect(refused({ step_id: 'kontext' })).rejects.toThrow(
    'invalid_arguments: step_id: one of context, interview',
  );
  // The schema above does not forbid unknown keys by itself. Registering the tool makes it strict,
  // which also puts `additionalProperties: false` into the listed schema.
  await expect(refused({ step: 'context' })).rejects.toThrow('invalid_arguments: there is no step');

  const list = await connect(runId).ask({ type: 'mcp-list-tools' });
  expect(list).toMatchObject({
    data: {
      tools: expect.arrayContaining([
        {
          name: TOOL,
          description: 'Says who calls.',
          inputSchema: expect.objectContaining({ type: 'object', additionalProperties: false }),
          annotations: { readOnlyHint: true },
          _meta: { 'anthropic/alwaysLoad': true },
        },
      ]),
    },
  });
});

test('a fault in a tool is logged, and the agent reads what to do', async () => {
  const { db, callTool, logger } = await socketWithTool({
    handler: () => {
      throw new Error('disk full');
    },
  });
  await expect(callTool(insertRun(db), TOOL)).rejects.toThrow(/^failed: .*disk full/);
  // The log names the request type, "mcp-get-run", while the agent reads the message of the error.
  expect(logger.lines).toEqual(['error: [OrchSocketServer] "mcp-get-run" failed']);
});

test('the name of a tool survives its way through agents and over the socket', () => {
  // Names that fail are collected rather than asserted one by one, so a failure shows them all. A
  // name has to come back unchanged: "halvoran_get_run" becomes "mcp-get-run" and then
  // "halvoran_get_run" again.
  const lost = HALVORAN_MCP_TOOL_NAMES.filter(
    (name) => !/^halvoran_[a-z_]+$/.test(name) || toolNameOf(requestTypeOf(name)) !== name,
  );
  expect(lost).toEqual([]);
});
