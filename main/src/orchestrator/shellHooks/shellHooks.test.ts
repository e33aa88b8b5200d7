import { execFile } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { builtProgram } from '../../../../test/build';
import { eventually, temporaryFolder } from '../../../../test/builders';

let scripts: string;
beforeAll(async () => {
  scripts = join(await builtProgram(), 'main/orchestrator/shellHooks');
});

/** Answers what the program printed, also when it failed. */
function run([program = '', ...args]: string[], env: NodeJS.ProcessEnv, input = ''): Promise<string> {
  return new Promise((resolve) => {
    const child = execFile(program, args, { env }, (_, stdout, stderr) => resolve(stdout + stderr));
    child.stdin?.end(input);
  });
}

test('without the program there is no leave for a tool call', async () => {
  const gate = [process.execPath, join(scripts, 'preToolUseShellHook.cjs')];
  const call = JSON.stringify({ tool_name: 'Bash', tool_input: { command: 'true' } });
  const answer = await run(gate, { HALVORAN_ORCH_SOCKET: join(temporaryFolder(), 'gone.sock') }, call);
  expect(JSON.parse(answer).hookSpecificOutput).toMatchObject({ permissionDecision: 'deny' });
});

test("a web address opens in the user's browser, which learns nothing of the run", async () => {
  const folder = temporaryFolder();
  const opened = join(folder, 'opened');
  const opener = `#!/bin/sh\n{ echo "$1"; env; } > ${opened}.part && mv ${opened}.part ${opened}\n`;
  for (const name of ['open', 'xdg-open']) writeFileSync(join(folder, name), opener, { mode: 0o755 });
  const browser = join(scripts, 'openUrl.cjs');
  const env = {
    PATH: `${folder}:${process.env.PATH}`,
    BROWSER: browser,
    HALVORAN_USER_BROWSER: 'firefox',
    HALVORAN_ORCH_TOKEN: 'secret',
    HALVORAN_INSTANCE: 'mine',
  };
  expect(await run([browser, 'file:///etc/passwd'], env)).toContain('Only web addresses');
  await run([browser, 'https://tea.example/?a=b c'], env);
  await eventually(() => existsSync(opened)).toBe(true);
  const told = readFileSync(opened, 'utf8');
  expect(told).toMatch(/^https:\/\/tea\.example\/\?a=b%20c\n/);
  expect(told).toContain('BROWSER=firefox\n');
  expect(told).not.toMatch(/secret|mine/);
});
