/** How much later a person reads the first word of their agent than somebody who runs the same agent by hand. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Options, query } from '@anthropic-ai/claude-agent-sdk';
import type { ClaudeCodeManager } from '../main/src/services/panels/claude';
import type { Requests } from '../shared/bridge';
import { installedClaude, startModel } from './tools/claude';
import { median, report } from './tools/measure';

const CHATS = 7;
/** People read and write between two messages. Meanwhile the program looks at what has changed. */
const PAUSE_MS = 2_000;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const repository = join(folder, 'project');
/**
 * Passed with the command, so the commit does not depend on a name set up on the machine.
 */
const ada = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];
execFileSync('git', ['init', '--quiet', repository]);
// Worktrees branch off from a commit, so the repository needs one, even if it is empty.
execFileSync('git', [...ada, '-C', repository, 'commit', '--quiet', '--allow-empty', '--message=First']);
const model = await startModel(folder);
// Settings of whoever runs this must reach neither the program nor the agent. It has to happen
// before startProgram, whose modules read the environment while they load.
for (const name of Object.keys(process.env)) delete process.env[name];
Object.assign(process.env, model.env, { HALVORAN_DIR: folder });
const starts = join(folder, 'starts');
// Written before the program starts, so that it runs the script with the clock in place of the
// agent itself.
writeFileSync(join(folder, 'config.json'), JSON.stringify({ claudeExecutablePath: clockedClaude() }));

const print = console.log;
console.log = console.info = console.debug = () => {}; // the program tells what it does
const { databaseService, ask, ...services } = await startProgram();
const claudeCodeManager = services.claudeCodeManager as ClaudeCodeManager;
try {
  const chats = await openChats();
  const untilStart: number[] = [];
  const bareStart: number[] = [];
  const later: Comparison = { ours: [], bare: [] };
  const written: number[] = [];
  // In turns, so that a busy moment of the machine meets both.
  for (const panelId of chats) {
    await wait(PAUSE_MS);
    // Wall clock time, because it is compared with a time that another process has written down.
    // performance.now() counts from a different zero in each process.
    const sentAt = Date.now();
    await firstWordInChat(panelId);
    untilStart.push(lastStart() - sentAt);
    // Taken while the run is still there, before the process is killed. The bare agent then gets
    // the same options, and the difference is what the program does around them.
    const options = claudeCodeManager.sdkRuns.get(panelId)?.options;
    await wait(PAUSE_MS);
    // The agent of the first message is still running, so this answer contains no start.
    later.ours.push(await firstWordInChat(panelId));
    await claudeCodeManager.killProcess(panelId);
    // Stands for a person who begins to type: the agent may get ready during the pause, and the
    // message comes only afterwards.
    await ask('panels:prepare', panelId);
    await wait(PAUSE_MS);
    written.push(await firstWordInChat(panelId));
    await claudeCodeManager.killProcess(panelId);
    await wait(PAUSE_MS);
    // An agent that knows the folder already starts faster.
    const cwd = join(folder, `bare-${panelId}`);
    execFileSync('git', ['-C', repository, 'worktree', 'add', '--quiet', '--detach', cwd]);
    // The copied options get their own folder and a fresh controller, so this agent does not hang
    // on the one of the run just killed.
    const bare = await firstWordsOfBareAgent({ ...options, cwd, abortController: new AbortController() });
    bareStart.push(bare.first);
    later.bare.push(bare.later);
  }
  console.log = print;
  // Whatever else the machine does only makes them slower.
  const fastest = (times: number[]) => Math.min(...times);
  const start = fastest(bareStart);
  const own = 'from a message to the start of its agent, against the first answer of a bare one';
  // Measured against a whole first answer: if the bare agent takes 1,000 ms, 0.08 of that is 80
  // ms.
  report(own, median(untilStart), start, 0.08);
  const more = `what a chat adds to the ${fastest(later.bare).toFixed(0)} ms until a later answer, against the same`;
  // Only the surplus is compared. With 240 ms in the chat and 200 ms bare, 40 ms are set against
  // the first answer of the bare agent.
  report(more, fastest(later.ours) - fastest(later.bare), start, 0.08);
  const typed = 'first answer to a message that took two seconds to write, against that of a bare agent';
  report(typed, fastest(written), start, 0.4);
} finally {
  await claudeCodeManager.killAllProcesses();
  databaseService.close();
  model.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
process.exit();

interface Comparison {
  ours: number[];
  bare: number[];
}

/** The agent, which also notes when it was started. How long it then takes is its own affair. */
function clockedClaude(): string {
  const script = join(folder, 'claude');
  // Notes only calls that carry stream-json, so that other calls of the same executable are not
  // taken for the start of a chat. The variable is bash's own clock, in seconds with a fraction.
  const note = `case "$*" in *stream-json*) echo $EPOCHREALTIME >>'${starts}' ;; esac`; // `date` would count as well
  // exec puts the agent in the place of the shell, so that input, output and signals reach it
  // directly.
  writeFileSync(script, `#!/bin/bash\n${note}\nexec '${installedClaude()}' "$@"\n`, { mode: 0o755 });
  return script;
}

function lastStart(): number {
  // The file grows by a line with every noted start, and the last one is the newest. Seconds
  // become milliseconds, to fit Date.now().
  return Number(readFileSync(starts, 'utf8').trim().split('\n').at(-1)) * 1000;
}

async function startProgram() {
  const { BOOT_SLOTS, runBootSlots } = await import('../main/src/boot/bootSteps'); // reads the environment
  const { createAppServices } = await import('../main/src/ipc/services');
  const { createShell } = await import('../main/src/shell');
  const shell = createShell({ dataDirectory: folder, headless: true });
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Handlers are caught in a map and never reach a window's messaging. This has to be in place
  // before the boot slots run, or what they register would be lost to ask.
  shell.messaging.handle = (channel, handler) => void handlers.set(channel, handler as never);
  const ask = async <Channel extends keyof Requests>(
    channel: Channel,
    ...args: Parameters<Requests[Channel]>
  ) => {
    // The first argument takes the place of the event that a window would send along.
    const answer = (await handlers.get(channel)?.(undefined, ...args)) as { success: boolean; data: never };
    if (!answer.success) throw new Error(JSON.stringify(answer));
    return answer.data as { id: string; sessionId: string };
  };
  const services = Object.assign(createAppServices(), { shell, getMainWindow: () => null, rpcContext: {} });
  // All boot steps run except the one for the window, as nobody looks at this program.
  const slots = BOOT_SLOTS.filter(({ name }) => name !== 'window');
  await runBootSlots(slots, services, [], false);
  return { ...services, ask };
}

async function openChats(): Promise<string[]> {
  const { id: projectId } = await ask('projects:create', { name: 'Bench', path: repository });
  const chats: string[] = [];
  while (chats.length < CHATS) {
    const session = { projectId: Number(projectId), substrate: 'sdk' } as const;
    // Every chat gets a session of its own, so that none profits from an earlier one in the same
    // session.
    const { sessionId } = await ask('sessions:create-quick', session);
    chats.push((await ask('panels:create', { sessionId, type: 'claude' })).id);
  }
  return chats;
}

/** From the request of the page up to the moment at which the page is told. */
async function firstWordInChat(panelId: string): Promise<number> {
  const start = performance.now();
  let firstWord = 0;
  // Settles with the manager's next 'exit', whichever panel it belongs to, so messages must be
  // sent one after another.
  await new Promise<void>((over) => {
    const hear = ({ panelId: speaker, data }: { panelId: string; data?: unknown }) => {
      // Zero means that nothing has been heard yet, so only the first word sets the time, and
      // later ones leave it alone.
      if (speaker === panelId && isWord(data)) firstWord ||= performance.now() - start;
    };
    claudeCodeManager.on('output', hear);
    claudeCodeManager.once('exit', () => {
      claudeCodeManager.off('output', hear);
      over();
    });
    // Not awaited, since the end is told by the event. Both listeners are attached by now and miss
    // nothing.
    void ask('panels:continue', panelId, 'go');
  });
  return firstWord;
}

/**
 * Holds one conversation of two messages with the agent: the first time includes its start, the
 * second does not.
 */
async function firstWordsOfBareAgent(options: Options): Promise<{ first: number; later: number }> {
  const { createPersistentPromptInput } = await import(
    '../main/src/services/panels/claude/streamingPromptInput'
  );
  const input = createPersistentPromptInput('go');
  const words: number[] = [];
  let start = performance.now();
  let isHeard = false;
  for await (const message of query({ prompt: input.stream, options })) {
    if (isWord(message) && !isHeard) {
      isHeard = true;
      words.push(performance.now() - start);
    }
    // A result closes a turn. Everything before it is only looked at for the first word.
    if (message.type !== 'result') continue;
    // Two words mean that both turns are over. Closing the input lets the agent finish, which also
    // ends the loop.
    if (words.length === 2) input.close();
    else {
      await wait(PAUSE_MS);
      isHeard = false;
      // Set again after the pause, so that the waiting does not count as time to answer.
      start = performance.now();
      input.push('go');
    }
  }
  const [first = 0, later = 0] = words;
  return { first, later };
}

function isWord(message: unknown): boolean {
  const { type, event } = message as { type?: string; event?: { type: string } };
  // A delta is the first event with content. Those before it only announce a message or a block.
  return type === 'stream_event' && event?.type === 'content_block_delta';
}
