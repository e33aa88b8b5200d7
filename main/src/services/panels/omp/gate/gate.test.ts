import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';
import { ompEnvironment, ompExecutable, piEnvironment, piExecutable } from '../../../../../../test/agents';
import { builtProgram } from '../../../../../../test/build';
import { insertRun, migratedDatabase, temporaryFolder } from '../../../../../../test/builders';
import { agentSocket } from '../../../../../../test/builders/agentSocket';
import { answersToolCall, scriptedModel } from '../../../../../../test/model/scriptedModel';
import { type ApprovalRequest, ApprovalRouter } from '../../../../orchestrator/approvalRouter';
import { MOST_RESTRICTIVE_GATE_CONFIG } from './gatePolicy';

let built: string;
beforeAll(async () => {
  built = join(await builtProgram(), 'main/services/panels');
});

const OMP = {
  command: ompExecutable(),
  gate: 'omp/gate/ompGateExtension.mjs',
  environment: ompEnvironment,
  args: ['--approval-mode', 'yolo', '--print'],
};
const PI = {
  command: piExecutable(),
  gate: 'pi/piGate.mjs',
  environment: piEnvironment,
  args: ['--mode', 'json'],
};

test.each([
  ['omp', OMP],
  ['pi', PI],
])(
  'the gate of %s asks a person before a command runs, and tells the agent what they said',
  async (_, agent) => {
    const db = migratedDatabase();
    const runId = insertRun(db);
    const approvals = ApprovalRouter.initialize(db);
    const asked: string[] = [];
    approvals.on('approvalCreated', ({ id, toolName, input }: ApprovalRequest) => {
      asked.push(`${toolName} ${(input as { command?: string }).command}`);
      const behavior = asked.length === 1 ? 'allow' : 'deny';
      void approvals.respond(id, {
        behavior,
        ...(behavior === 'deny' ? { message: 'Not on a Friday' } : {}),
      });
    });
    const { environmentOf } = await agentSocket(db);
    const commands = ['git status', 'touch allowed', 'touch denied'];
    const model = await scriptedModel((request) =>
      request.body.tools?.length && commands.length > 0
        ? [{ type: 'tool', name: 'bash', input: { command: commands.shift() } }]
        : 'Done.',
    );

    const worktree = temporaryFolder();
    const sentinel = join(temporaryFolder(), 'loaded.json');
    const config = { ...MOST_RESTRICTIVE_GATE_CONFIG, permissionMode: 'acceptEdits' };
    const env = {
      ...agent.environment(model.url, temporaryFolder()),
      ...environmentOf(runId),
      HALVORAN_OMP_GATE_CONFIG: JSON.stringify(config),
      HALVORAN_OMP_GATE_SENTINEL: sentinel,
    };
    const args = ['--no-extensions', '--no-skills', '-e', join(built, agent.gate), ...agent.args];
    const turn = promisify(execFile)(
      agent.command,
      [...args, '--model', 'anthropic/claude-haiku-4-5', 'Go'],
      {
        cwd: worktree,
        env,
      },
    );
    turn.child.stdin?.end();
    await turn;

    expect(asked).toEqual(['Bash touch allowed', 'Bash touch denied']);
    expect([existsSync(join(worktree, 'allowed')), existsSync(join(worktree, 'denied'))]).toEqual([
      true,
      false,
    ]);
    const refusal = model.requests.findLast(answersToolCall);
    expect(JSON.stringify(refusal?.body.messages?.at(-1))).toContain(
      'Permission to use Bash has been denied. Not on a Friday',
    );
    expect(JSON.parse(readFileSync(sentinel, 'utf8'))).toMatchObject({ runId, pid: expect.any(Number) });
  },
);
