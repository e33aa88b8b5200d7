/*
 * Exercises panels through the database service: their order, which one is active, partial
 * updates, damaged or retired rows, and settings. The shared setup makes one session and returns
 * helpers that open a panel and read back the active flags. Some cases write raw rows or SQL, to
 * reach contents that the service's own methods would not store.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabaseService, projectWithSession } from '../../../../test/builders';

const state = (isActive: boolean) => ({ isActive, hasBeenViewed: true, customState: { cwd: '/a' } });
const metadata = {
  createdAt: '2026-01-01T00:00:00.000Z',
  lastActiveAt: '2026-01-01T00:00:00.000Z',
  position: 0,
};

function sessionWithPanels() {
  const database = migratedDatabaseService();
  const { session } = projectWithSession(database.getDb());
  // Every panel is stored with `isActive: true`. A false flag read back therefore shows that the
  // session's active panel decides, not the stored state.
  const open = (id: string) =>
    database.createPanelAndSetActive({
      id,
      sessionId: session.id,
      type: 'terminal',
      title: id,
      state: state(true),
      metadata,
    });
  // An object keeps such string keys in insertion order, so its keys also show the order of the
  // list.
  const activeFlags = () =>
    Object.fromEntries(
      database.getPanelsForSession(session.id).map((panel) => [panel.id, panel.state.isActive]),
    );
  return { database, sessionId: session.id, open, activeFlags };
}

test('panels come back in the order in which they were opened, the last one active', () => {
  const { database, sessionId, open, activeFlags } = sessionWithPanels();
  // Rows that tie on their creation time fall back to the order of insertion. The ids are not
  // alphabetical, so sorting by id would fail here.
  for (const id of ['zebra', 'ant', 'mole']) open(id); // within one second
  expect(activeFlags()).toEqual({ zebra: false, ant: false, mole: true });
  expect(Object.keys(activeFlags())).toEqual(['zebra', 'ant', 'mole']);
  expect(database.getActivePanel(sessionId)).toEqual({
    id: 'mole',
    sessionId,
    type: 'terminal',
    title: 'mole',
    state: state(true),
    metadata,
  });

  database.setActivePanel(sessionId, null);
  expect(activeFlags()).toEqual({ zebra: false, ant: false, mole: false });
  expect(database.getActivePanel(sessionId)).toBeNull();
});

test('a panel that cannot be stored does not become the active one', () => {
  const { database, sessionId, open } = sessionWithPanels();
  open('a');
  open('b');
  // The insert throws before the session is pointed at `a`, and the transaction is rolled back, so
  // `b` stays active.
  expect(() => open('a')).toThrow('UNIQUE constraint failed');
  expect(database.getActivePanel(sessionId)?.id).toBe('b');
});

test('an update changes what it names', () => {
  const { database, open } = sessionWithPanels();
  open('a');
  database.updatePanel('a', { title: 'Server', substrate: 'interactive' });
  expect(database.getPanel('a')).toMatchObject({ title: 'Server', substrate: 'interactive', metadata });
  // Null is a value to write, unlike a key left out. A panel read back without a substrate lacks
  // the property altogether.
  database.updatePanel('a', { substrate: null });
  expect(database.getPanel('a')).not.toHaveProperty('substrate');
  // The cast gets past the type checker, so that the database's own constraint has to refuse the
  // value.
  expect(() => database.updatePanel('a', { substrate: 'telepathy' as never })).toThrow('CHECK');
});

test('panels of retired types and damaged ones harm no list', () => {
  const { database, sessionId, open } = sessionWithPanels();
  open('whole');
  // The state is JSON cut short and the metadata is missing, so both must be filled from defaults
  // when the row is read.
  insertRow(database.getDb(), 'tool_panels', {
    id: 'damaged',
    session_id: sessionId,
    type: 'logs',
    title: 'Logs',
    state: '{"isAct',
  });
  insertRow(database.getDb(), 'tool_panels', {
    id: 'retired',
    session_id: sessionId,
    type: 'dashboard',
    title: 'Dashboard',
  });
  // The session now points at a panel that the lists leave out. Asking for the active panel gives
  // null, while fetching it by id still finds it and reports it as active.
  database.setActivePanel(sessionId, 'retired');

  const listed = [
    database.getPanelsForSession(sessionId),
    database.getAllPanels(),
    database.getActivePanels(),
  ];
  for (const panels of listed) expect(panels.map((panel) => panel.id)).toEqual(['whole', 'damaged']);
  expect(database.getActivePanel(sessionId)).toBeNull();
  expect(database.getPanel('retired')?.state.isActive).toBe(true);
  expect(database.getPanel('damaged')).toMatchObject({
    state: { isActive: false, hasBeenViewed: false, customState: {} },
    metadata: { position: 0, createdAt: expect.any(String) },
  });

  // Archiving the session takes its panels out of `getActivePanels` only; `getAllPanels` does not
  // look at the session.
  database.archiveSession(sessionId);
  expect(database.getActivePanels()).toEqual([]);
  expect(database.getAllPanels()).toHaveLength(2);
});

test('settings are merged key by key, and a key without a value goes', () => {
  const { database, open } = sessionWithPanels();
  open('a');
  expect(database.getPanelSettings('a')).toEqual({});
  database.updatePanelSettings('a', { model: 'opus', reasoningEffort: 'high' });
  // The undefined value overrides `high` in the merge, and JSON.stringify then drops the key.
  // `model` is not named and stays.
  database.updatePanelSettings('a', { reasoningEffort: undefined });
  expect(database.getPanelSettings('a')).toEqual({ model: 'opus', updatedAt: expect.stringMatching(/Z$/) });

  // Settings that do not parse read as empty instead of throwing, the same as those of an unknown
  // panel.
  database.getDb().exec("UPDATE tool_panels SET settings = '{broken'");
  expect(database.getPanelSettings('a')).toEqual({});
  expect(database.getPanelSettings('nobody')).toEqual({});
});
