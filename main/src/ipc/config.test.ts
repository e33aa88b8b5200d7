/*
 * Checks reading and changing the settings through the router, down to what is kept on disk. Each
 * test gets a ConfigManager over its own temporary folder, with the config operations and a router
 * caller built on top of it. Changes go in through the caller, and a second ConfigManager over the
 * same folder then shows what was really saved, not just what the first one holds in memory.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AppConfig } from '../../../shared/types/config';
import { recordingLogger, temporaryFolder } from '../../../test/builders';
import { createContext } from '../orchestrator/rpc/context';
import { configRouter } from '../orchestrator/rpc/routers/config';
import { ConfigManager } from '../services/configManager';
import { setHalvoranDirectory } from '../utils/halvoranDirectory';
import { setHostApplication } from '../utils/hostApplication';
import { createConfigOps } from './config';

let manager: ConfigManager;
let config: ReturnType<typeof configRouter.createCaller>;

// The folder has to be set before the manager initializes, or it would not read from the temporary
// one.
beforeEach(async () => {
  setHalvoranDirectory(temporaryFolder());
  setHostApplication({ isPackaged: true });
  manager = new ConfigManager(recordingLogger());
  await manager.initialize();
  const configOps = createConfigOps({ configManager: manager, logger: recordingLogger() });
  config = configRouter.createCaller(createContext({ configOps }));
});

/** The settings as the next start will read them. */
async function settingsAfterRestart(): Promise<AppConfig> {
  // A new manager shares no memory with the one under test, so it can know only what was saved.
  const next = new ConfigManager(recordingLogger());
  await next.initialize();
  return next.getConfig();
}

test('the page changes a setting, but never the whole map of launch defaults', async () => {
  await config.applyRunTypeDefault({ key: 'quick', op: { kind: 'replace', value: { model: 'haiku' } } });
  // The empty map would wipe the entry for 'quick' if it were taken over. It is dropped without an
  // objection, and the rest of the update still succeeds.
  const update = { verbose: true, defaultLaunchModel: 'sonnet', runTypeDefaults: {} };
  expect(await config.update(update)).toEqual({ success: true });
  const settings = await settingsAfterRestart();
  expect(settings).toMatchObject({ verbose: true, runTypeDefaults: { quick: { model: 'haiku' } } });
  expect(await config.get()).toEqual({ success: true, data: settings });
  // An entry of its own wins: 'quick' has haiku, while 'workflow:flow-a' has no entry and falls
  // back to the general default, sonnet.
  expect(manager.getDefaultLaunchModel('quick')).toBe('haiku');
  expect(manager.getDefaultLaunchModel('workflow:flow-a')).toBe('sonnet');
});

// The remoteSync and agents rows hold a well-formed switch, so their refusal comes from
// availability and not from the value.
test.each([
  [{ webViewer: { enabled: 'false' } }, 'webViewer.enabled'],
  [{ webViewer: { agentSteer: true } }, 'webViewer.agentSteer'],
  [{ webViewer: null }, 'webViewer'],
  [{ remoteSync: { enabled: true } }, 'remoteSync'],
  [{ agents: { enabled: true } }, 'agents'],
  [{ keyboardShortcuts: { newSession: 'shift+n' } }, 'keyboardShortcuts.newSession'],
  [{ keyboardShortcuts: { fly: 'mod+n' } }, 'keyboardShortcuts.fly'],
])('%j is refused as a whole', async (update, named) => {
  // The theme alone would be accepted. It rides along to show that one bad block keeps the good
  // part from being saved too.
  const answer = await config.update({ theme: 'dark', ...update } as Partial<AppConfig>);
  expect(answer).toEqual({ success: false, error: expect.stringContaining(named) });
  expect((await settingsAfterRestart()).theme).toBeUndefined();
});

test('the launch defaults of one kind of run change member by member', async () => {
  const key = 'workflow:flow-a';
  const full = { model: 'opus', substrate: 'sdk', reasoningEffort: 'high' } as const;
  const replaced = await config.applyRunTypeDefault({ key, op: { kind: 'replace', value: full } });
  expect(replaced).toMatchObject({ success: true, data: { config: { runTypeDefaults: { [key]: full } } } });
  // Nothing was set for this key before, so there is no previous entry to report.
  expect(replaced.success && replaced.data?.previous).toBeUndefined();

  const merge = (value: Record<string, null | 'interactive'>) =>
    config.applyRunTypeDefault({ key, op: { kind: 'merge', value } });
  // In a merge, null removes a member, a value replaces it, and a member left out stays. So model
  // goes, substrate changes from sdk to interactive, and reasoningEffort remains high.
  expect(await merge({ model: null, substrate: 'interactive' })).toMatchObject({ data: { previous: full } });
  expect(manager.getRunTypeDefaults(key)).toEqual({ substrate: 'interactive', reasoningEffort: 'high' });
  // Removes the last two members. An entry without members is dropped, and as it was the only one,
  // the whole map disappears from the saved settings.
  await merge({ substrate: null, reasoningEffort: null });
  expect(await settingsAfterRestart()).not.toHaveProperty('runTypeDefaults');
});

test('a key that objects treat specially is one like any other', async () => {
  const sonnet = { model: 'sonnet' };
  // Plain assignment to '__proto__' on an ordinary object sets its prototype and creates no entry,
  // so the setting would be lost without an error.
  for (const key of ['quick', '__proto__']) {
    await config.applyRunTypeDefault({ key, op: { kind: 'merge', value: sonnet } });
  }
  const { runTypeDefaults = {} } = await settingsAfterRestart();
  // Compared as pairs, because '__proto__' written in an object literal would set the prototype of
  // the expected value.
  expect(Object.entries(runTypeDefaults)).toEqual([
    ['quick', sonnet],
    ['__proto__', sonnet],
  ]);
  expect(manager.getRunTypeDefaults('__proto__')).toEqual(sonnet);
  // Ordinary objects inherit 'constructor', so a lookup that did not keep to own keys would find a
  // function here.
  expect(manager.getRunTypeDefaults('constructor')).toBeUndefined();
});

// These calls throw with a code, unlike a refused setting, which comes back as an answer with
// success false. The last row has a context without config operations.
test.each([
  ['no settings', () => config.update(null as never), 'BAD_REQUEST'],
  ['a list', () => config.update([] as never), 'BAD_REQUEST'],
  [
    'an unknown kind of change',
    () => config.applyRunTypeDefault({ key: 'quick', op: { kind: 'drop', value: {} } as never }),
    'BAD_REQUEST',
  ],
  [
    'an unknown member',
    () => config.applyRunTypeDefault({ key: 'quick', op: { kind: 'merge', value: { speed: 9 } as never } }),
    'BAD_REQUEST',
  ],
  ['nothing behind it', () => configRouter.createCaller(createContext()).get(), 'PRECONDITION_FAILED'],
])('a call with %s is refused', async (_, call, code) => {
  await expect(call()).rejects.toMatchObject({ code });
});
