/*
 * Exercises the panel manager together with its database, its event bus and the messages it pushes
 * to the page. `sessionWithPanels` gives a test its own session, and the tests then compare up to
 * three views of one change: the manager's record, the stored row and the list of pushes.
 * `restart` supplies a second manager that knows only what it loads from the database.
 */
import { expect, test } from 'vitest';
import type { PanelEvent } from '../../../shared/types/panels';
import { projectWithSession } from '../../../test/builders';
import { panelRegistry } from '../../../test/builders/panelRegistry';

function sessionWithPanels() {
  const { panelManager, ...registry } = panelRegistry();
  const { session } = projectWithSession(registry.db.getDb());
  return { ...registry, panels: panelManager, sessionId: session.id };
}

test('a new panel gets the next free name and place, and is shown', async () => {
  const { sessionId, panels, pushes, restart } = sessionWithPanels();
  const first = await panels.createPanel({ sessionId, type: 'terminal' });
  const second = await panels.createPanel({ sessionId, type: 'terminal' });
  // The given position wins over the computed one. The next panel then gets 8, one more than the
  // highest, and not 3, the number of panels before it.
  const chat = await panels.createPanel({ sessionId, type: 'claude', metadata: { position: 7 } });
  const named = await panels.createPanel({ sessionId, type: 'logs', title: 'Server', substrate: 'sdk' });

  expect([first, second, chat, named].map((panel) => [panel.title, panel.metadata.position])).toEqual([
    ['Terminal 1', 0],
    ['Terminal 2', 1],
    ['Chat 1', 7],
    ['Server', 8],
  ]);
  expect(pushes).toContainEqual(['panel:created', named]);
  // Each later panel took over as the shown one, and the manager's record of the first has to
  // follow without being asked to.
  expect(panels.getPanel(first.id)?.state.isActive).toBe(false);

  const restarted = restart();
  restarted.loadPanelsFromDatabase();
  // Equality with the record from before the restart shows that the row holds the whole panel, its
  // substrate included.
  expect(restarted.getPanel(named.id)).toEqual(named);
  expect(restarted.getPanel(chat.id)?.state.isActive).toBe(false);
});

test('a session has one diff panel, which cannot be closed', async () => {
  const { sessionId, panels, pushes, logger } = sessionWithPanels();
  await panels.ensureDiffPanel(sessionId);
  // The second call finds the panel by its type and creates nothing.
  await panels.ensureDiffPanel(sessionId);
  const [diff, ...others] = panels.getPanelsForSession(sessionId);
  expect([diff?.title, others]).toEqual(['Diff', []]);

  // Emptied in place, because the manager's pushes keep arriving in this same array.
  pushes.length = 0;
  await panels.deletePanel(diff!.id);
  expect(panels.getPanelsForSession(sessionId)).toHaveLength(1);
  expect(pushes).toEqual([]);
  expect(logger.lines).toContain(`warn: [PanelManager] Cannot delete permanent panel ${diff!.id}`);
});

test('closing the shown panel shows the oldest one left', async () => {
  const { db, sessionId, panels, pushes } = sessionWithPanels();
  const oldest = await panels.createPanel({ sessionId, type: 'claude' });
  const shown = await panels.createPanel({ sessionId, type: 'terminal' });
  pushes.length = 0;

  await panels.deletePanel(shown.id);
  // The order matters here: the page learns which panel to show before it hears that the old one
  // is gone.
  expect(pushes).toEqual([
    ['panel:activeChanged', { sessionId, panelId: oldest.id }],
    ['panel:deleted', { panelId: shown.id, sessionId }],
  ]);
  expect(panels.getPanel(oldest.id)?.state.isActive).toBe(true);
  // The row carries its own copy of the flag, which has to change along with the session's choice.
  expect(db.getAllPanels()).toMatchObject([{ id: oldest.id, state: { isActive: true } }]);

  // With no panel left there is no successor, so the session's choice becomes null.
  await panels.deletePanel(oldest.id);
  expect(pushes).toContainEqual(['panel:activeChanged', { sessionId, panelId: null }]);
});

test('a change names what it changes, and leaves the rest and the shown panel alone', async () => {
  const { db, sessionId, panels, pushes } = sessionWithPanels();
  const chat = await panels.createPanel({ sessionId, type: 'claude', substrate: 'interactive' });
  // Copied while the chat is still the shown panel, so its `isActive` is true. By the time it is
  // sent back, the terminal has taken over.
  const staleState = { ...chat.state };
  await panels.createPanel({ sessionId, type: 'terminal' });

  // The stale `isActive` must not bring the chat back to the front. The missing title means "leave
  // it", whereas the null substrate means "remove it".
  await panels.updatePanel(chat.id, { state: { ...staleState, hasBeenViewed: true }, substrate: null });
  const expected = { title: 'Chat 1', state: { isActive: false, hasBeenViewed: true, customState: {} } };
  expect(panels.getPanel(chat.id)).toMatchObject(expected);
  expect(panels.getPanel(chat.id)).not.toHaveProperty('substrate');
  expect(db.getPanel(chat.id)).toEqual(panels.getPanel(chat.id));
  expect(pushes.at(-1)).toEqual(['panel:updated', panels.getPanel(chat.id)]);
});

test('two changes of one state at the same moment both count', async () => {
  const { db, sessionId, panels } = sessionWithPanels();
  const { id } = await panels.createPanel({ sessionId, type: 'terminal', initialState: { cwd: '/a' } });
  // Both calls start before either has finished. If each worked from the first state, { cwd: '/a'
  // }, the later write would drop the key that the other had added.
  await Promise.all([
    panels.updateCustomState(id, (state) => ({ ...state, shellType: 'zsh' })),
    panels.updateCustomState(id, (state) => ({ ...state, isInitialized: true })),
  ]);
  const customState = { cwd: '/a', shellType: 'zsh', isInitialized: true };
  expect(db.getPanel(id)?.state.customState).toEqual(customState);
});

test('an unknown panel or session is reported and changes nothing', async () => {
  const { sessionId, panels, pushes, logger } = sessionWithPanels();
  // Only creation rejects, since it has no panel to answer with. The other calls log a warning and
  // resolve.
  const lost = panels.createPanel({ sessionId: 'ghost', type: 'terminal' });
  await expect(lost).rejects.toThrow('Session ghost not found');
  await panels.updatePanel('ghost', { title: 'Boo' });
  await panels.deletePanel('ghost');
  await panels.setActivePanel(sessionId, 'ghost');
  await panels.emitPanelEvent('ghost', 'boo', {});
  expect(pushes).toEqual([]);
  expect(logger.lines).toEqual([
    'warn: [PanelManager] Panel ghost not found for update',
    'warn: [PanelManager] Panel ghost not found for deletion',
    `warn: [PanelManager] Panel ghost not found in session ${sessionId}`,
    'warn: [PanelManager] Panel ghost not found for event emission',
  ]);
});

test('a script does not survive a restart of the program', async () => {
  const { sessionId, panels, restart } = sessionWithPanels();
  const running = { isRunning: true, processId: 4711, command: 'npm run dev' };
  const { id } = await panels.createPanel({ sessionId, type: 'logs', initialState: running });

  const restarted = restart();
  restarted.loadPanelsFromDatabase();
  // The process id is gone, the command stays, and an end time is added when the panels are
  // loaded.
  expect(restarted.getPanel(id)?.state.customState).toEqual({
    isRunning: false,
    command: 'npm run dev',
    endTime: expect.any(String),
  });
});

test('panels hear of each other until they are closed', async () => {
  const { sessionId, panels, bus, pushes } = sessionWithPanels();
  const speaker = await panels.createPanel({ sessionId, type: 'terminal' });
  const listener = await panels.createPanel({ sessionId, type: 'claude' });
  const heard: PanelEvent[] = [];
  // Subscribed first, so it throws before the real listener has its turn. The bus needs no panel
  // of that name.
  bus.subscribePanel('broken', () => {
    throw new Error('broken');
  });
  bus.subscribePanel(listener.id, (event) => heard.push(event));

  await panels.emitPanelEvent(speaker.id, 'files:changed', { command: 'touch a' });
  const source = { panelId: speaker.id, panelType: 'terminal', sessionId };
  expect(heard).toMatchObject([{ type: 'files:changed', source, data: { command: 'touch a' } }]);
  expect(pushes.at(-1)).toEqual(['panel:event', heard[0]]);

  // Closing the panel also ends its subscription, so the second event leaves the count at one.
  await panels.deletePanel(listener.id);
  await panels.emitPanelEvent(speaker.id, 'files:changed', {});
  expect(heard).toHaveLength(1);
});
