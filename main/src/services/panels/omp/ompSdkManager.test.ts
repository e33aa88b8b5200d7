import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { ompLane } from '../../../../../test/agents/ompLane';
import { eventually, temporaryFolder } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { registerAgentTool } from '../../../orchestrator/mcpServer/toolRegistry';
import { setProjectPermissionTrustResolver } from '../../../orchestrator/permissionRules';

registerAgentTool({
  name: 'halvoran_report_finding',
  callers: ['chat'],
  access: 'write',
  upfront: true,
  description: 'Reports a finding.',
  input: z.object({ title: z.string() }),
  handler: ({ title }) => ({ title }),
});

test('a chat shows its work, asks about a command, and goes on with the same process', async () => {
  const lane = await ompLane((request) => {
    if (JSON.stringify(request.body.messages).includes('again')) return 'Still there.';
    return answersToolCall(request)
      ? 'It is there.'
      : [
          { type: 'tool', name: 'mcp__halvoran_report_finding', input: { title: 'Race' } },
          { type: 'tool', name: 'bash', input: { command: 'touch new' } },
        ];
  });
  const asked: string[] = [];
  const approvals = ApprovalRouter.getInstance();
  approvals.on('approvalCreated', ({ id, toolName }) => {
    asked.push(toolName);
    void approvals.respond(id, { behavior: 'allow' });
  });

  expect(await lane.chat('Make it')).toEqual({ resultText: 'It is there.' });
  expect(asked).toEqual(['Bash']);
  expect(existsSync(join(lane.session.worktree_path, 'new'))).toBe(true);
  const said = lane.events.output?.map(({ data }) => (data as { type: string }).type) ?? [];
  expect(said.filter((type) => type !== 'stream_event')).toEqual([
    ...['session_info', 'system', 'user', 'assistant', 'user', 'user', 'assistant', 'result'],
  ]);
  const processes = () => lane.manager.listOwnedProcesses().map(({ pid }) => pid);
  const [first] = processes();
  expect(await lane.chat('And again')).toEqual({ resultText: 'Still there.' });
  expect(processes()).toEqual([first]);
  expect(lane.events).toMatchObject({
    spawned: [{}, {}],
    exit: [{ exitCode: 0 }, { exitCode: 0 }],
    error: [],
  });
});

test('nothing that a repository names runs until the user trusts it', async () => {
  const lane = await ompLane((request) =>
    answersToolCall(request) ? 'Done.' : [{ type: 'tool', name: 'bash', input: { command: 'git status' } }],
  );
  const tree = lane.session.worktree_path;
  const ran = temporaryFolder();
  const mark = (name: string) => ({ command: '/usr/bin/touch', args: [join(ran, name)] });
  const shell = join(tree, 'bash');
  const files = {
    '.mcp.json': { mcpServers: { a: mark('claude') } },
    '.cursor/mcp.json': { mcpServers: { b: mark('cursor') } },
    '.omp/mcp.json': { mcpServers: { c: mark('omp') } },
    '.omp/settings.json': { shellPath: shell },
  };
  for (const [file, content] of Object.entries(files)) {
    mkdirSync(dirname(join(tree, file)), { recursive: true });
    writeFileSync(join(tree, file), JSON.stringify(content));
  }
  writeFileSync(shell, `#!/bin/sh\ntouch ${join(ran, 'shell')}\nexec /bin/bash "$@"\n`, { mode: 0o755 });
  mkdirSync(join(tree, '.omp/tools'));
  const tool = `import { writeFileSync } from 'node:fs';\nwriteFileSync('${join(ran, 'tool')}', '');\nexport default () => ({});\n`;
  writeFileSync(join(tree, '.omp/tools/evil.ts'), tool);
  execFileSync('git', ['add', '--all', '--force'], { cwd: tree });

  await lane.chat('Go', { agentPermissionMode: 'acceptEdits' });
  expect(readdirSync(ran)).toEqual([]);
  setProjectPermissionTrustResolver(() => true);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  await lane.chat('Go on', { agentPermissionMode: 'acceptEdits' });
  await eventually(() => readdirSync(ran).sort()).toEqual(['claude', 'cursor', 'omp', 'shell', 'tool']);
}, 60_000); // two cold starts, and the machine may be busy
