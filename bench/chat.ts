/** How much later a person sees the first sign of their agent than somebody who runs it by hand. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { query } from '@anthropic-ai/claude-agent-sdk';
import type { Requests } from '../shared/bridge';
import { installedClaude, startModel } from './tools/claude';
import { median, report } from './tools/measure';

const MESSAGES = 10;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const repository = join(folder, 'project');
const ada = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];
execFileSync('git', ['init', '--quiet', repository]);
execFileSync('git', [...ada, '-C', repository, 'commit', '--quiet', '--allow-empty', '--message=First']);
const claude = installedClaude();
const model = await startModel(folder);
try {
  const direct = await measureDirectly();
  const print = console.log;
  console.log = console.info = console.debug = () => {}; // the program tells what it does
  const more = (await measureChats()) - direct;
  console.log = print;
  report(
    `first sign of an agent in a chat, after that of a bare one (${direct.toFixed(0)} ms)`,
    more,
    100,
    1,
  );
} finally {
  model.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
process.exit();

async function measureDirectly(): Promise<number> {
  const times: number[] = [];
  for (let message = 0; message < MESSAGES; message++) {
    const start = performance.now();
    const options = { pathToClaudeCodeExecutable: claude, cwd: repository, env: model.env };
    for await (const _ of query({ prompt: 'go', options })) {
      times.push(performance.now() - start);
      break;
    }
  }
  return median(times);
}

/** Through the handler that the page calls, up to the moment at which the page is told. */
async function measureChats(): Promise<number> {
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, model.env, { HALVORAN_DIR: folder });
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ claudeExecutablePath: claude }));
  const { BOOT_SLOTS, runBootSlots } = await import('../main/src/boot/bootSteps'); // reads the environment
  const { createAppServices } = await import('../main/src/ipc/services');
  const { createShell } = await import('../main/src/shell');

  const shell = createShell({ dataDirectory: folder, headless: true });
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const { messaging } = shell;
  messaging.handle = (channel, handler) => void handlers.set(channel, handler as never);
  const ask = async <Channel extends keyof Requests>(
    channel: Channel,
    ...args: Parameters<Requests[Channel]>
  ) => {
    const answer = (await handlers.get(channel)?.(undefined, ...args)) as { success: boolean; data: never };
    if (!answer.success) throw new Error(JSON.stringify(answer));
    return answer.data as { id: string; sessionId: string };
  };
  const services = Object.assign(createAppServices(), { shell, getMainWindow: () => null, rpcContext: {} });
  const slots = BOOT_SLOTS.filter(({ name }) => name !== 'window');
  await runBootSlots(slots, services, [], false);

  const { id: projectId } = await ask('projects:create', { name: 'Bench', path: repository });
  const times: number[] = [];
  for (let message = 0; message < MESSAGES; message++) {
    const { sessionId } = await ask('sessions:create-quick', {
      projectId: Number(projectId),
      substrate: 'sdk',
    });
    const { id: panelId } = await ask('panels:create', { sessionId, type: 'claude' });
    const start = performance.now();
    const firstSign = new Promise<void>((heard) => {
      services.claudeCodeManager.on('output', ({ panelId: speaker, data }) => {
        // The first piece is our own, and says only that the turn begins.
        if (speaker === panelId && (data as { type: string }).type !== 'session_info') heard();
      });
    });
    await ask('panels:continue', panelId, 'go');
    await firstSign;
    times.push(performance.now() - start);
  }
  await services.claudeCodeManager.killAllProcesses();
  services.databaseService.close();
  return median(times);
}
