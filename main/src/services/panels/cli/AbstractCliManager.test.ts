/*
 * Drives the common terminal manager with /bin/sh in the place of an agent, so that real processes
 * print, end and get killed. ScriptManager fills in what a concrete manager must supply, and
 * scribe builds one and gathers its output events: strings are what the terminal printed, objects
 * are notices for the chat. What reaches the seam error sink lands in crashes, which is emptied
 * before each test. Where a script may end quickly, the promise from exitOf has to be taken before
 * the spawn.
 */
import { once } from 'node:events';
import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../../../shared/agents';
import { eventually, isRunning, recordingLogger, temporaryFolder } from '../../../../../test/builders';
import { setSeamErrorSink } from '../../../orchestrator/telemetrySink';
import {
  AbstractCliManager,
  type CliAvailability,
  type CliExitEvent,
  type CliOutputEvent,
  type CliSpawnOptions,
  isDeliberateTermination,
} from './AbstractCliManager';

/** A terminal lane whose agent is a shell script. */
class ScriptManager extends AbstractCliManager {
  script = 'true';
  availability: CliAvailability = { available: true };
  probes = 0;
  readonly cleaned: string[] = [];

  getCliToolName = () => 'Scribe';
  getAgentProvider = () => 'omp' as const;
  /**
   * Counts the call and then answers, so that a test can tell a cached answer from a new probe.
   */
  testCliAvailability = async () => (this.probes++, this.availability);
  override buildCommandArgs = () => ['-c', this.script];
  override getCliExecutablePath = async () => '/bin/sh';
  override getCliEnvironment = async () => ({ SCRIBE: 'yes' });
  override cleanupCliResources = async (panelId: string) => void this.cleaned.push(panelId);
  override parseCliOutput = (data: string, panelId: string, sessionId: string): CliOutputEvent[] => [
    { panelId, sessionId, type: 'stdout', data, timestamp: new Date() },
  ];
  startPanel = async () => {};
  continuePanel = async () => {};
  stopPanel = async () => {};
  restartPanelWithHistory = async () => {};
}

const crashes: string[] = [];
beforeEach(() => {
  crashes.length = 0;
  setSeamErrorSink((_seam, error) => void crashes.push(String(error)));
});
afterEach(() => {
  // The sink and the resolver are set outside any manager, so one left in place would carry over
  // into the next test.
  setSeamErrorSink(null);
  setAgentProviderAccessResolver(null);
});

function scribe(script = 'true') {
  const logger = recordingLogger();
  const manager = new ScriptManager({}, logger);
  manager.script = script;
  const output: unknown[] = [];
  manager.on('output', ({ data }) => void output.push(data));
  const spawn = (panelId = 'panel', more: Partial<CliSpawnOptions> = {}) =>
    manager.spawnCliProcess({
      panelId,
      sessionId: 's',
      worktreePath: temporaryFolder(),
      prompt: '',
      ...more,
    });
  return { manager, spawn, output, logger };
}

async function exitOf(manager: ScriptManager): Promise<CliExitEvent> {
  // Subscribes as soon as it is called and hears nothing that was emitted earlier.
  const [event] = await once(manager, 'exit');
  return event as CliExitEvent;
}

function notices(output: unknown[]): { message: string; details: string }[] {
  return output.flatMap((data) => (typeof data === 'string' ? [] : [(data as { data: never }).data]));
}

test('an agent in a terminal gets its environment, its input, and leaves no trace when it ends well', async () => {
  const { manager, spawn, output } = scribe(
    'read word; echo "$SCRIBE $HALVORAN_MANAGED_TEST_CONCURRENCY $word"',
  );
  await spawn();
  expect(manager.listOwnedProcesses()).toMatchObject([{ provider: 'omp', panelId: 'panel', sessionId: 's' }]);
  const exit = exitOf(manager);
  // Enter sends a carriage return, which the terminal turns into the newline that read waits for.
  manager.sendInput('panel', 'hello\r');
  expect(await exit).toMatchObject({ panelId: 'panel', exitCode: 0 });
  expect(output.join('')).toContain('yes 1 hello');
  expect([notices(output), crashes, manager.isPanelRunning('panel')]).toEqual([[], [], false]);
  await eventually(() => manager.cleaned).toEqual(['panel']);
  expect(() => manager.sendInput('panel', 'x')).toThrow('No Scribe process found for panel panel');
});

// Each row gives the script, the notice it must bring, and whether the error sink hears of it. An
// agent that printed nothing "failed to start"; one with output "exited with error". The details
// keep the last 500 characters, counted without colour codes: of 900 zeros and "tail", 496 zeros
// and the 4 letters stay. A shell's code for a signal is 128 plus its number, so 137 is signal 9
// and 143 is signal 15; the latter is a request to stop and is not reported.
test.each([
  ['dies without a word', 'exit 1', 'Scribe failed to start (exit code: 1)', /\n\nExit code: 1\n\n/, true],
  [
    'dies after much output',
    'printf "%0900d" 0; printf "\\033[31mtail"; exit 1',
    'Scribe exited with error (exit code: 1)',
    /^Last output:\n0{496}tail$/,
    true,
  ],
  [
    'is killed from outside',
    'printf busy; kill -9 $$',
    'Scribe exited with error (exit code: 137)',
    /busy/,
    true,
  ],
  ['is asked to stop', 'printf busy; kill $$', 'Scribe exited with error (exit code: 143)', /busy/, false],
])('an agent that %s', async (_, script, message, details, isReported) => {
  const { manager, spawn, output } = scribe(script);
  const exit = exitOf(manager);
  await spawn();
  await exit;
  expect(notices(output)).toEqual([
    expect.objectContaining({ message, details: expect.stringMatching(details) }),
  ]);
  expect(crashes).toHaveLength(isReported ? 1 : 0);
});

test('a killed agent takes along what it has started, and says nothing about its successor', async () => {
  // With "set -m" each line gets a group of its own, as the commands of agents do.
  const { manager, spawn, output } = scribe(
    'set -m; (sleep 60 & echo "left $!"); sleep 60 & echo "child $!"; wait',
  );
  await spawn();
  // Waits for the line end too, since output comes in pieces and half a number would name another
  // process.
  await eventually(() => output.join('')).toMatch(/child \d+\r\n/);
  const started = [...output.join('').matchAll(/(?:left|child) (\d+)/g)].map(([, pid]) => Number(pid));
  expect(started.map(isRunning)).toEqual([true, true]);
  await manager.killProcess('panel');
  // The "left" process has lost its parent, the subshell, and so no longer hangs below the agent
  // in the process tree. Following children alone would miss it.
  expect(started.map(isRunning)).toEqual([false, false]);
  expect([manager.isPanelRunning('panel'), notices(output), crashes]).toEqual([false, [], []]);

  // The same panel id is used again: if the kill were remembered for the panel and not for the
  // process, this crash would go unreported.
  manager.script = 'sleep 0.2; exit 1';
  const exit = exitOf(manager);
  await spawn();
  await exit;
  expect(crashes).toEqual(['Error: Scribe process exited (code 1)']);
  await manager.killProcess('panel'); // nobody there: nothing happens
});

test('a tool that ran is not given up for one silent answer, but for a change', async () => {
  const { manager } = scribe('true');
  // With a negative lifetime no cached answer is fresh, so each call probes again.
  manager.CACHE_TTL = -1;
  const path = join(temporaryFolder(), 'scribe');
  writeFileSync(path, '');
  const isAvailable = async () => (await manager.getCachedAvailability()).available;
  manager.availability = { available: true, path };
  expect(await isAvailable()).toBe(true);
  manager.availability = { available: false, path, error: 'no answer' };
  // Asked twice, because the first failed probe must not take the place of the remembered success.
  expect([await isAvailable(), await isAvailable()]).toEqual([true, true]);
  rmSync(path);
  expect(await isAvailable()).toBe(false);
});

test('the exit of a killed agent is told before its successor can start', async () => {
  const { manager, spawn } = scribe('sleep 60');
  const spawnPty = manager.spawnPtyProcess;
  manager.spawnPtyProcess = async (...command) => {
    const agent = await spawnPty(...command);
    // Passes the exit on 200 ms late, so the count below is 1 only if killProcess waits until the
    // exit has been told. Object.create leaves the rest of the agent as it is.
    const onExit: typeof agent.onExit = (tell) => agent.onExit((exit) => void setTimeout(tell, 200, exit));
    return Object.create(agent, { onExit: { value: onExit } });
  };
  const exits: unknown[] = [];
  manager.on('exit', (exit) => void exits.push(exit));
  await spawn();
  await manager.killProcess('panel');
  expect(exits).toHaveLength(1);
});

test('the exit of an old process leaves a new one under the same id alone', async () => {
  const { manager, spawn } = scribe('sleep 0.2');
  await spawn();
  manager.script = 'exec sleep 60';
  await spawn();
  // This can only be the exit of the first process, as the second sleeps for 60 seconds.
  await exitOf(manager);
  expect(manager.hasActiveRunForId('panel')).toBe(true);
  await manager.killAllProcesses();
  expect(manager.processes.size).toBe(0);
});

test('a tool that is missing is reported once, in the chat and in the session if there is one', async () => {
  const { manager, spawn, output, logger } = scribe();
  manager.availability = { available: false, error: '/usr/bin/env: ‘bun’: No such file or directory' };
  manager.processes.clear();
  Object.assign(manager, {
    sessionManager: {
      // Throws as the database does for a session without a row. That may cost a log line, but
      // must not replace the error that spawn rejects with.
      addSessionError: () => {
        throw new Error('FOREIGN KEY constraint failed');
      },
    },
  });
  await expect(spawn()).rejects.toThrow('Scribe not available: /usr/bin/env');
  await expect(spawn()).rejects.toThrow('Scribe not available');
  expect(manager.probes).toBe(1);
  expect(notices(output)[0]?.message).toBe('Scribe not available');
  expect(notices(output)[0]?.details).toContain('Scribe WAS found');
  expect(notices(output)[0]?.details).not.toContain('Please install');
  expect(logger.lines).toContain(
    'warn: Scribe not-available session write skipped for s (no sessions row?): FOREIGN KEY constraint failed',
  );
  expect(manager.processes.size).toBe(0);
});

test('a switched-off provider starts nothing unless the user insists, once', async () => {
  setAgentProviderAccessResolver(() => false);
  const { manager, spawn, logger } = scribe();
  // A string is no consent: only the boolean true lets the spawn through.
  const insisting = { userAcknowledgedProviderDisabled: 'true' as unknown as boolean };
  await expect(spawn()).rejects.toThrow('ERR_AGENT_PROVIDER_DISABLED[omp]');
  await expect(spawn('panel', insisting)).rejects.toThrow('ERR_AGENT_PROVIDER_DISABLED[omp]');
  expect(manager.probes).toBe(0);
  const exit = exitOf(manager);
  await spawn('panel', { userAcknowledgedProviderDisabled: true });
  await exit;
  expect(logger.lines.join()).toContain('the user explicitly acknowledged this');
});

test('the script runtime comes first on the PATH of an agent', async () => {
  const { manager } = scribe();
  const { PATH } = await manager.getSystemEnvironment();
  const tool = join(temporaryFolder(), 'tool');
  writeFileSync(tool, '#!/bin/sh\ncommand -v node');
  chmodSync(tool, 0o755);
  const found = await manager.execAsync(`PATH='${PATH}' ${tool}`);
  // The colon makes the whole first entry match, not just the beginning of a longer folder name.
  expect(PATH?.startsWith(`${dirname(found.trim())}:`)).toBe(true);
});

// Signals 1 and 15 ask a process to end, whether given as the signal or as code 129 or 143. Signal
// 9 does not count, nor does 127, a shell's code for a command not found.
test.each([
  [0, 1, true],
  [0, 15, true],
  [129, null, true],
  [143, undefined, true],
  [137, null, false],
  [null, 9, false],
  [127, null, false],
])('exit code %s with signal %s was asked for: %s', (exitCode, signal, isDeliberate) => {
  expect(isDeliberateTermination(exitCode, signal)).toBe(isDeliberate);
});

test('a listener is not needed for an error', () => {
  const { manager, logger } = scribe();
  // An EventEmitter throws when "error" is emitted and nobody listens, so here the message may
  // only be logged.
  (manager as unknown as { emitError(...parts: string[]): void }).emitError('panel', 's', 'broken');
  expect(logger.lines).toEqual(['error: [Scribe] broken']);
});
