/*
 * Runs the installed agent programs against the scripted model, which shows that its streams are
 * good enough for the real clients. Each turn gets temporary folders for its home and its working
 * directory, and the model's address through the environment.
 */
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { agentEnvironment, claudeExecutable, codexExecutable, settleCodexHome } from '../agents';
import { temporaryFolder } from '../builders';
import { answersToolCall, scriptedModel } from './scriptedModel';

const run = promisify(execFile);

test('the real claude does a whole turn with a tool call, offline', async () => {
  // Two requests make the turn: the first is answered with a tool call, the second carries that
  // call's result and gets the closing text.
  const model = await scriptedModel((request) =>
    answersToolCall(request)
      ? 'All done.'
      : [{ type: 'tool', name: 'Bash', input: { command: 'echo hi > out.txt', description: 'write' } }],
  );
  const worktree = temporaryFolder();
  const { stdout } = await run(
    claudeExecutable(),
    ['--print', '--dangerously-skip-permissions', '--model', 'claude-sonnet-4-5', 'Write the file'],
    { cwd: worktree, env: { ...agentEnvironment(model.url, temporaryFolder()), IS_SANDBOX: '1' } },
  );
  expect(stdout.trim()).toBe('All done.');
  expect(readFileSync(join(worktree, 'out.txt'), 'utf8')).toBe('hi\n');
});

test('the real codex does a whole turn, offline', async () => {
  const model = await scriptedModel(() => 'Nothing to do.');
  const home = temporaryFolder();
  settleCodexHome(model.url, home);
  const turn = run(codexExecutable(), ['exec', '--skip-git-repo-check', 'Look around'], {
    cwd: temporaryFolder(),
    env: agentEnvironment(model.url, home),
  });
  // execFile leaves stdin an open pipe, and a program that reads it to the end would wait forever.
  turn.child.stdin?.end();
  expect((await turn).stdout).toContain('Nothing to do.');
});
