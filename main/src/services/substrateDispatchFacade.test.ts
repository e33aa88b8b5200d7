/*
 * Checks to which manager the facade sends a spawn, a kill, a keystroke or an event. Most tests
 * put recording managers behind it, which start no process: a spawn on one stays pending until its
 * key is killed, so the facade counts it as under way for as long as a test needs. Events are
 * emitted by hand on a manager and listened for on the facade. The last test runs a shell script
 * in a scripted terminal instead, to follow input, backlog and exit through one whole life.
 */
import { EventEmitter, once } from 'node:events';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ScriptedTerminal } from '../../../test/agents/scriptedTerminal';
import { eventually, recordingLogger, temporaryFolder } from '../../../test/builders';
import type { AgentLane } from './panelLanes';
import type { CliManagerEvents, CliSpawnOptions } from './panels/cli/AbstractCliManager';
import { type LaneManager, PTY_BACKLOG_CAP_BYTES, SubstrateDispatchFacade } from './substrateDispatchFacade';

const LANES: AgentLane[] = ['claude-sdk', 'claude-interactive', 'codex-sdk', 'omp-pty'];

/** A manager whose agents work until they are killed, and which writes down what it is asked to do. */
class RecordingManager extends EventEmitter<CliManagerEvents> {
  readonly spawned: string[] = [];
  readonly killed: string[] = [];
  /**
   * Holds the reject function of each spawn by its key. A second spawn under the same key would
   * replace the first one's, which could then no longer be ended.
   */
  private readonly ends = new Map<string, (error: Error) => void>();

  /**
   * Without a key of its own a spawn is recorded under its panel id, so that is also the id that
   * kills it. The promise never resolves; it can only be rejected by killProcess.
   */
  spawnCliProcess({ panelId, spawnKey = panelId }: CliSpawnOptions): Promise<void> {
    this.spawned.push(spawnKey);
    return new Promise((_, reject) => this.ends.set(spawnKey, reject));
  }
  /**
   * An id that nothing was spawned under is written down and otherwise ignored. Stopping a whole
   * run relies on this, because the facade also kills the plain run id when only keys like "run:2"
   * were spawned.
   */
  async killProcess(id: string): Promise<void> {
    this.killed.push(id);
    this.ends.get(id)?.(new Error('killed'));
  }
  isPanelRunning = () => true;
  sendInput = () => {};
  hasTurnInFlightForSession = () => false;
}

/**
 * The registry hands out the very objects in `runs`, so a test can change a run after its start
 * and the facade sees the change at its next lookup.
 */
function dispatch(lanes: readonly AgentLane[] = LANES, runs: Record<string, object> = {}) {
  const managers = Object.fromEntries(lanes.map((lane) => [lane, new RecordingManager()])) as Record<
    AgentLane,
    RecordingManager
  >;
  const facade = new SubstrateDispatchFacade({
    managers: lanes.map((lane) => ({ lane, manager: managers[lane] as unknown as LaneManager })),
    registry: { getRunById: (id) => runs[id] },
    logger: recordingLogger(),
  });
  const start = (panelId: string, more: Partial<CliSpawnOptions> = {}) => {
    const agent = facade.spawnCliProcess({
      panelId,
      sessionId: panelId,
      worktreePath: '/',
      prompt: '',
      ...more,
    });
    // A kill rejects the spawn, and many tests never await it. This keeps such a rejection from
    // counting as unhandled, while the promise that is returned still rejects for a test that does
    // await it.
    agent.catch(() => {});
    return agent;
  };
  return { facade, managers, start };
}

describe('which agent gets a turn', () => {
  // Each row holds a title, the run's row, the options of the spawn and the lane expected. A
  // provider named by the spawn matters only if it differs from the run's: "claude" on an
  // interactive run stays in the terminal, while "codex" on a claude-sdk run moves to codex-sdk.
  test.each([
    ['a run from before there were providers', {}, {}, 'claude-sdk'],
    ['a Claude run in a terminal', { substrate: 'interactive' }, {}, 'claude-interactive'],
    [
      'a run whose runtime and substrate disagree',
      { agent_runtime: 'claude-interactive', substrate: 'sdk' },
      {},
      'claude-interactive',
    ],
    [
      'a Codex run without a lane for its terminal',
      { agent_provider: 'codex', substrate: 'interactive' },
      {},
      'codex-sdk',
    ],
    [
      'a step on another runtime than its run',
      { substrate: 'interactive' },
      { agentRuntime: 'claude-sdk' },
      'claude-sdk',
    ],
    [
      'a step with another provider than its run',
      { agent_runtime: 'claude-sdk' },
      { agentProvider: 'codex' },
      'codex-sdk',
    ],
    [
      'a step that names the provider of its run',
      { substrate: 'interactive' },
      { agentProvider: 'claude' },
      'claude-interactive',
    ],
  ] as const)('%s', (_, run, spawn, lane) => {
    const { managers, start } = dispatch(LANES, { run });
    // The facade reaches the manager before its first await, so the spawn is already recorded when
    // this call returns.
    void start('run', spawn);
    expect(managers[lane].spawned).toEqual(['run']);
  });

  test('an id of no run is a chat panel, or goes to the structured Claude lane', () => {
    const codex = new RecordingManager() as unknown as LaneManager;
    const claude = new RecordingManager() as unknown as LaneManager;
    const facade = new SubstrateDispatchFacade({
      managers: [
        { lane: 'claude-sdk', manager: claude },
        { lane: 'codex-sdk', manager: codex },
      ],
      registry: { getRunById: () => null },
      // Asked only after the registry has found no run. If it has no owner either, as for
      // "unknown", the fallback lane answers.
      panelOwnerLookup: (id) => (id === 'codex-chat' ? codex : null),
      logger: recordingLogger(),
    });
    expect(facade.resolveManager('codex-chat')).toBe(codex);
    expect(facade.resolveManager('unknown')).toBe(claude);
  });

  test('a provider without any lane is a fault while we develop', () => {
    const { facade } = dispatch(LANES, { run: { agent_runtime: 'pi-sdk' } });
    // The first "run" in the pattern is the word, the second the id. The provider is named in the
    // message only when no lane was found.
    expect(() => facade.resolveManager('run')).toThrow(/run run \(provider 'pi'\)/);
  });

  test('nothing starts without the lane that everything falls back to', () => {
    expect(() => dispatch(['codex-sdk'])).toThrow("no manager registered for the fallback lane 'claude-sdk'");
  });
});

describe('stopping agents', () => {
  // The spawn key differs from the panel id "run", and by that abort tells one lane from the whole
  // run.
  const laneOf = (item: string, more = {}) => ({ runId: 'run', spawnKey: `run:${item}`, ...more });

  test('one lane of a run stops on the manager that runs it, and no other does', async () => {
    const { facade, managers, start } = dispatch(LANES, { run: {} });
    const first = start('run', laneOf('1', { agentProvider: 'codex' }));
    void start('run', laneOf('2'));
    expect(facade.listLiveSpawnKeys('run')).toEqual(['run:1', 'run:2']);
    // The second spawn has made the claude-sdk manager the owner of panel "run". The key must
    // therefore be looked up among the unsettled spawns first, or the kill would go to the wrong
    // manager.
    await facade.abort('run:1');
    await expect(first).rejects.toThrow('killed');
    expect([managers['codex-sdk'].killed, managers['claude-sdk'].killed]).toEqual([['run:1'], []]);
    // The facade forgets a spawn before its promise rejects to the caller, so awaiting `first` is
    // enough for the key to be gone.
    expect(facade.listLiveSpawnKeys('run')).toEqual(['run:2']);
  });

  test.each(['abort', 'killSession'] as const)('%s of a run reaches its lanes everywhere', async (stop) => {
    const { facade, managers, start } = dispatch(LANES, { run: {} });
    void start('run', laneOf('1', { agentProvider: 'codex' }));
    void start('run', laneOf('2'));
    await facade[stop]('run');
    // Looks for the key among the kills and not for an exact list, since the run's owner is also
    // asked to kill plain "run".
    expect(managers['codex-sdk'].killed).toContain('run:1');
    expect(managers['claude-sdk'].killed).toContain('run:2');
  });

  test('a run that changed its runtime meanwhile is stopped where it was started', async () => {
    const run = { agent_runtime: 'claude-sdk' };
    const { facade, managers, start } = dispatch(LANES, { run });
    void start('run');
    // From here on the row would resolve to codex-sdk. Only the owner remembered at the spawn
    // still leads to the right manager.
    run.agent_runtime = 'codex-sdk';
    await facade.abort('run');
    expect([managers['claude-sdk'].killed, managers['codex-sdk'].killed]).toEqual([['run'], []]);
  });
});

describe('events', () => {
  const ids = { panelId: 'chat', sessionId: 'session', runId: 'run' };

  test('a manager that serves several lanes is heard once, and after the end not at all', () => {
    const manager = new RecordingManager();
    // The first lane decides which events are passed on, because later registrations of the same
    // manager add no listeners.
    const lanes = ['claude-sdk', 'codex-sdk', 'omp-pty'] as const;
    const facade = new SubstrateDispatchFacade({
      managers: lanes.map((lane) => ({ lane, manager: manager as unknown as LaneManager })),
      registry: { getRunById: () => null },
      logger: recordingLogger(),
    });
    const heard = vi.fn<(event: unknown) => void>();
    facade.on('output', heard);
    const event = { ...ids, type: 'json', data: {}, timestamp: new Date() } as const;
    manager.emit('output', event);
    expect(heard.mock.calls).toEqual([[event]]);
    facade.dispose();
    // dispose has also removed the facade's own listeners. Without listening again, the silence
    // would not show that the facade has let go of the manager.
    facade.on('output', heard);
    manager.emit('output', event);
    expect(heard).toHaveBeenCalledTimes(1);
  });

  test('a Codex turn begins without telling of a process', () => {
    const { facade, managers } = dispatch();
    const heard: string[] = [];
    facade.on('spawned', () => heard.push('spawned'));
    facade.on('turn-start', () => heard.push('turn-start'));
    // The wiring of the codex-sdk lane holds this event back, whereas turn-start is passed on for
    // every lane.
    managers['codex-sdk'].emit('spawned', ids);
    managers['codex-sdk'].emit('turn-start', ids);
    expect(heard).toEqual(['turn-start']);
  });

  // Only omp-pty with a code other than 0 keeps its output, so that the reason can still be read.
  // A null code means that a signal ended the process, which is no failure.
  test.each([
    ['omp-pty', 1, 'omp: no such command'],
    ['omp-pty', 0, ''],
    ['omp-pty', null, ''],
    ['claude-interactive', 1, ''],
  ] as const)('what a %s terminal printed before exit code %s stays: "%s"', (lane, exitCode, left) => {
    const { facade, managers } = dispatch();
    const data = 'omp: no such command';
    // Besides storing the text under both ids, this event links panel "chat" to "run". The exit
    // event is handled by panel id, and that link is how the run's copy gets dropped too.
    managers[lane].emit('pty-output', { ...ids, type: 'pty', data, timestamp: new Date() });
    expect([facade.getPtyBacklog('chat'), facade.getPtyBacklog('run')]).toEqual([data, data]);
    managers[lane].emit('exit', { ...ids, exitCode, signal: null });
    expect([facade.getPtyBacklog('chat'), facade.getPtyBacklog('run')]).toEqual([left, left]);
  });
});

test('the page types into a real terminal by the id of its run, also before it has printed anything', async () => {
  const terminal = new ScriptedTerminal({}, recordingLogger());
  onTestFinished(() => terminal.killAllProcesses());
  const sdk = new RecordingManager() as unknown as LaneManager;
  const facade = new SubstrateDispatchFacade({
    managers: [
      { lane: 'claude-sdk', manager: sdk },
      { lane: 'claude-interactive', manager: terminal },
    ],
    registry: { getRunById: () => ({ substrate: 'interactive' }) },
    logger: recordingLogger(),
  });
  // Prints at least as much as the backlog holds before the last line, so the exact length checked
  // below shows that the oldest text is cut and the end is kept. The final read keeps the process
  // alive until it is killed.
  const script = `read name; stty size; yes | head -c ${PTY_BACKLOG_CAP_BYTES}; echo "bye $name"; read end`;
  facade.registerInteractivePanel('run', 'chat');
  // Nothing runs yet, so this must be dropped. If it were kept, the script would read it as the
  // name and never say "bye Ada".
  facade.relayInput('run', 'too early\r');
  await facade.spawnCliProcess({
    panelId: 'chat',
    sessionId: 'run',
    runId: 'run',
    worktreePath: temporaryFolder(),
    prompt: script,
  });
  facade.relayResize('run', 90, 33);
  facade.relayInput('run', 'Ada\r');
  await eventually(() => facade.getPtyBacklog('run')).toMatch(/bye Ada/);
  expect(facade.getPtyBacklog('chat')).toHaveLength(PTY_BACKLOG_CAP_BYTES);

  // Listens before the kill, since the event may come while killSession is still awaited. The
  // facade subscribed earlier, so its backlog is already dropped when this resolves.
  const exit = once(terminal, 'exit');
  await facade.killSession('run');
  await exit;
  expect(() => facade.relayInput('run', 'anybody there?\r')).not.toThrow();
  expect(facade.getPtyBacklog('run')).toBe('');
});
