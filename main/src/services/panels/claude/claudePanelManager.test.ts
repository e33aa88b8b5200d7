/*
 * Pins down how ClaudePanelManager hands turns to its runtimes, when it counts a turn as taken,
 * and what it remembers of a panel. No agent runs here: `runtime` builds an event emitter that
 * records the arguments of its calls and leaves each turn pending. A test therefore ends or fails
 * a turn itself and emits `spawned` by hand.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../../test/builders';
import { panelEventBus } from '../../panelEventBus';
import type { PanelCliManager } from '../ai/AbstractAIPanelManager';
import { ClaudePanelManager } from './claudePanelManager';

/** Notes its calls. A turn lasts until the test ends it. */
function runtime(provider: 'claude' | 'omp', more: object = {}) {
  const calls: unknown[][] = [];
  const turns: { resolve(): void; reject(error: Error): void }[] = [];
  // Start, continue and stop share this function, so `turns[0]` belongs to the first recorded
  // call, whichever of them it was.
  const turn = (...call: unknown[]) => {
    calls.push(call);
    return new Promise<void>((resolve, reject) => void turns.push({ resolve, reject }));
  };
  const manager = Object.assign(new EventEmitter(), {
    startPanel: turn,
    continuePanel: turn,
    stopPanel: turn,
    sendInput: vi.fn(),
    // Goes by the recorded calls, so it stays true after a turn has ended.
    isPanelRunning: () => calls.length > 0,
    getAgentProvider: () => provider,
    ...more,
  });
  return { manager: manager as unknown as PanelCliManager, events: manager as EventEmitter, calls, turns };
}

const history = [{ message_type: 'user', content: 'Hi' }];
/**
 * What `history` has become when it reaches a runtime: numbered from 1, with the session and a
 * time added.
 */
const stored = [
  { id: 1, session_id: 's', message_type: 'user', content: 'Hi', timestamp: expect.any(String) },
];

test('every runtime gets the settings of a turn in its own order', async () => {
  const sdk = runtime('claude');
  const terminal = runtime('claude', { relayUserTurn: () => {} });
  const manager = new ClaudePanelManager(
    sdk.manager,
    null,
    undefined,
    undefined,
    [terminal.manager],
    (panelId) => (panelId === 'tty' ? terminal.manager : null),
  );
  for (const panelId of ['chat', 'tty']) {
    manager.registerPanel(panelId, 's', { resumeId: `resume ${panelId}` });
    void manager.startPanel(panelId, '/tree', 'go', 'ignore');
    void manager.continuePanel(panelId, '/tree', 'on', history, 'opus', true, 'high');
  }
  await eventually(() => terminal.calls).toHaveLength(2);
  expect(sdk.calls).toEqual([
    ['chat', 's', '/tree', 'go', 'ignore', undefined, undefined, undefined],
    ['chat', 's', '/tree', 'on', stored, 'opus', true, 'high'],
  ]);
  // The start has twelve places, five of them filled. The continued turn was given no permission
  // mode, so its 'ignore' is remembered from the start; fast mode and effort have no place in this
  // call.
  expect(terminal.calls).toEqual([
    ['tty', 's', '/tree', 'go', 'ignore', ...Array(7).fill(undefined)],
    ['tty', 's', '/tree', 'on', stored, 'ignore', 'opus'],
  ]);
});

test('a turn is taken once the agent has it, and refused with its reason', async () => {
  const { manager: cli, events, turns } = runtime('claude');
  const manager = new ClaudePanelManager(cli, null);
  manager.registerPanel('chat', 's');
  const taken = manager.startPanel('chat', '/tree', 'go');
  events.emit('spawned', { panelId: 'other', sessionId: 's' });
  events.emit('spawned', { panelId: 'chat', sessionId: 's' });
  // The fake turn is still pending, so this wait can end only through a `spawned` event.
  await taken;
  turns[0]?.reject(new Error('later')); // not the sender's any more
  const refused = manager.continuePanel('chat', '/tree', 'on', []);
  turns[1]?.reject(new Error('Claude is turned off'));
  await expect(refused).rejects.toThrow('Claude is turned off');
  // Both ways out, taken and refused, must remove their listener, or one would stay behind with
  // each turn.
  expect(events.listenerCount('spawned')).toBe(0);
});

test('a panel is known from its registration to its end', async () => {
  const { manager: cli, calls } = runtime('claude');
  const manager = new ClaudePanelManager(cli, null);
  await expect(manager.startPanel('chat', '/tree', 'go')).rejects.toThrow('Panel chat not registered');
  expect(() => manager.sendInputToPanel('chat', 'x')).toThrow('Panel chat not registered');
  manager.unregisterPanel('chat');
  manager.registerPanel('chat', 'old', { resumeId: 'first' });
  manager.registerPanel('chat', 's', { resumeId: '' });
  // Registering again leaves exactly one entry, under the id that the panel's state now holds.
  expect([...manager.resumeIdToPanel.keys()]).toEqual([manager.getPanelState('chat')?.resumeId]);

  void manager.startPanel({
    panelId: 'chat',
    sessionId: 'other',
    worktreePath: '/tree',
    prompt: 'go',
    model: 'opus',
  });
  void manager.continuePanel({ panelId: 'chat', worktreePath: '/tree', prompt: 'on', fastMode: true });
  // A session named in the call wins for that call. The next one names none and gets 's' from the
  // registration, although the remembered config below still says 'other'.
  expect(calls.map(([, sessionId]) => sessionId)).toEqual(['other', 's']);
  expect(manager.getPanelState('chat')).toMatchObject({
    isInitialized: true,
    config: { sessionId: 'other', prompt: 'on', model: 'opus', fastMode: true },
  });
  const unsubscribe = vi.spyOn(panelEventBus, 'unsubscribePanel');
  manager.unregisterPanel('chat');
  expect(unsubscribe).toHaveBeenCalledWith('chat');
  expect(manager.getPanelState('chat')).toBeUndefined();
});
