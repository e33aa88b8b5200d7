import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CLOUD_PRODUCTION_ORIGIN, CLOUD_STAGING_ORIGIN } from '../../../shared/types/cloudOrigins';
import { type AppConfig, VISUAL_VERIFY_DEFAULTS } from '../../../shared/types/config';
import { resolveShortcut } from '../../../shared/types/keyboardShortcuts';
import { recordingLogger, temporaryFolder } from '../../../test/builders';
import { getHalvoranDirectory, setHalvoranDirectory } from '../utils/halvoranDirectory';
import { setHostApplication } from '../utils/hostApplication';
import {
  clearShellPathCache,
  getShellPath,
  setAdditionalPathsSource,
  shellPathKnown,
} from '../utils/shellPath';
import { ConfigManager, readTelemetryConfigSync } from './configManager';
import { settingsPath } from './settings';

beforeEach(() => {
  setHalvoranDirectory(`${temporaryFolder()}/data`);
  setHostApplication({ isPackaged: false });
});

function writeSettings(settings: unknown): string {
  const text = typeof settings === 'string' ? settings : JSON.stringify(settings);
  mkdirSync(dirname(settingsPath()), { recursive: true });
  writeFileSync(settingsPath(), text);
  return text;
}

const savedSettings = () => JSON.parse(readFileSync(settingsPath(), 'utf8'));

async function startedManager(settings?: unknown, logger = recordingLogger()): Promise<ConfigManager> {
  if (settings !== undefined) writeSettings(settings);
  const manager = new ConfigManager(logger);
  await manager.initialize();
  return manager;
}

const NOTIFICATIONS = {
  enabled: true,
  playSound: true,
  notifyOnStatusChange: true,
  notifyOnWaiting: true,
  notifyOnComplete: true,
};

test('a first start writes the seeded settings and an id that stays', async () => {
  await startedManager();
  const first = savedSettings();
  expect(first).toEqual({
    verbose: false,
    defaultPermissionMode: 'approve',
    defaultModel: 'sonnet',
    notifications: NOTIFICATIONS,
    telemetry: {
      errorReportingEnabled: false,
      usageMetricsEnabled: false,
      installId: expect.stringMatching(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/),
    },
  });
  await startedManager();
  expect(savedSettings()).toEqual(first);
});

test('a usable file stays as it was written, unknown and senseless members included', async () => {
  const telemetry = { errorReportingEnabled: false, usageMetricsEnabled: false, installId: 'my-id' };
  const text = writeSettings(
    `{"gitRepoPath": "/x",   "notifications": {"playSound": false}, "telemetry": ${JSON.stringify(telemetry)},
      "visualVerify": 7, "additionalPaths": "/bin", "runTypeDefaults": [1], "keyboardShortcuts": null}`,
  );
  const manager = await startedManager();
  expect(readFileSync(settingsPath(), 'utf8')).toBe(text);
  expect(manager.getConfig()).toMatchObject({
    gitRepoPath: '/x',
    defaultModel: 'sonnet',
    notifications: { ...NOTIFICATIONS, playSound: false },
    telemetry,
  });
});

test.each(['{"verbose": tru', '[1, 2]', ''])(
  'a file that holds %j is kept aside, and the defaults take its place',
  async (text) => {
    const logger = recordingLogger();
    await startedManager(text, logger);
    expect(savedSettings().defaultModel).toBe('sonnet');
    const kept = readdirSync(getHalvoranDirectory()).filter((name) => name !== 'config.json');
    expect(kept).toHaveLength(1);
    expect(readFileSync(`${getHalvoranDirectory()}/${kept[0]}`, 'utf8')).toBe(text);
    expect(logger.lines.join()).toContain(kept[0]);
  },
);

test('an update replaces whole members, is told once it is saved, and survives a restart', async () => {
  const manager = await startedManager({ webViewer: { agentObserve: true }, theme: 'dark' });
  const told: unknown[] = [];
  manager.on('config-updated', () => {
    throw new Error('a listener of its own trouble');
  });
  manager.on('config-updated', (settings) => told.push([settings.verbose, savedSettings().verbose]));
  const saved = manager.updateConfig({ verbose: true, webViewer: { enabled: false }, theme: undefined });
  expect(manager.getConfig().verbose).toBe(true);
  expect(await saved).toBe(manager.getConfig());
  expect(told).toEqual([[true, true]]);
  const { verbose, webViewer, theme } = (await startedManager()).getConfig();
  expect({ verbose, webViewer, theme }).toEqual({
    verbose: true,
    webViewer: { enabled: false },
    theme: undefined,
  });
});

test('at every moment of a burst of updates the file holds one written state, never an older one', async () => {
  const manager = await startedManager();
  const updates = Array.from({ length: 500 }, async (_, index) => {
    await new Promise((resolve) => setTimeout(resolve, index / 5));
    await manager.updateConfig({ theme: `${index}` });
  });
  let isOver = false;
  const all = Promise.all(updates).then(() => {
    isOver = true;
  });
  let newest = 0;
  while (!isOver) {
    const seen = Number(savedSettings().theme ?? 0);
    expect(seen).toBeGreaterThanOrEqual(newest);
    newest = seen;
    await new Promise(setImmediate);
  }
  await all;
  expect(savedSettings().theme).toBe('499');
});

test('a change that cannot be saved fails, and still counts for this run', async () => {
  const manager = await startedManager();
  mkdirSync(`${settingsPath()}.tmp`);
  await expect(manager.updateConfig({ theme: 'dark' })).rejects.toThrow('EISDIR');
  expect(manager.getConfig().theme).toBe('dark');
  expect(savedSettings().theme).toBeUndefined();
});

test('naming the additional folders, even without a value, has the PATH put together anew', async () => {
  const manager = await startedManager();
  let timesAsked = 0;
  setAdditionalPathsSource(() => {
    timesAsked += 1;
    return manager.getAdditionalPaths();
  });
  clearShellPathCache();
  await shellPathKnown(); // which has it put together once more
  for (const update of [{}, { verbose: true }, { additionalPaths: ['/opt/mine', 7 as never] }]) {
    await manager.updateConfig(update);
    getShellPath();
  }
  expect(timesAsked).toBe(2);
  expect(getShellPath()).toContain('/opt/mine');
  await manager.updateConfig({ additionalPaths: undefined });
  expect(getShellPath()).not.toContain('/opt/mine');
});

const SECURE = { errorReportingEnabled: false, usageMetricsEnabled: false, installId: '' };
test.each([
  ['no file', undefined, false, SECURE],
  [
    'no file, packaged',
    undefined,
    true,
    { ...SECURE, errorReportingEnabled: true, usageMetricsEnabled: true },
  ],
  ['a damaged file', '{', false, SECURE],
  [
    'one answer',
    { telemetry: { usageMetricsEnabled: false } },
    true,
    { ...SECURE, errorReportingEnabled: true },
  ],
  [
    'a text instead of an answer',
    { telemetry: { errorReportingEnabled: 'true', usageMetricsEnabled: true, installId: 'me' } },
    false,
    { ...SECURE, usageMetricsEnabled: true, installId: 'me' },
  ],
])('consent to telemetry, with %s', (_, settings, isPackaged, consent) => {
  setHostApplication({ isPackaged });
  if (settings !== undefined) writeSettings(settings);
  expect(readTelemetryConfigSync()).toEqual(consent);
  expect(existsSync(settingsPath())).toBe(settings !== undefined);
});

/** What the getters answer, by name. */
function answers(manager: ConfigManager) {
  return {
    permissionMode: manager.getDefaultAgentPermissionMode(),
    executionModel: manager.getDefaultExecutionModel(),
    fanOut: manager.getFanOutDispatch(),
    substrate: manager.getDefaultSubstrate(),
    quickSubstrate: manager.getQuickSessionDefaultSubstrate(),
    worktreeMode: manager.getQuickSessionWorktreeMode(),
    forcedSubstrate: manager.getForcedSubstrate(),
    sprintMaxTasks: manager.getSprintMaxTasks(),
    providers: manager.getAgentProviderAccess(),
    promptAppend: manager.getSystemPromptAppend(),
    defaultModel: manager.getDefaultModel(),
    launchRuntime: manager.getDefaultLaunchAgentRuntime('quick'),
    assistant: [
      manager.getAssistantRuntime(),
      manager.getAssistantModelFor('claude-sdk'),
      manager.getAssistantModelFor('codex-sdk'),
      manager.getAssistantContextRetention(),
    ],
    excludedProjects: manager.getAssistantExcludedProjectPaths(),
    summaries: manager.isSessionSummaryEnabled(),
    idleReview: manager.getIdleSessionReviewConfig(),
    artifactDir: manager.getArtifactCommitDir(),
    webViewer: manager.getWebViewerConfig(),
    visualVerify: manager.getVisualVerifyConfig(),
    shortcuts: manager.getKeyboardShortcuts(),
    agents: manager.isAgentsEnabled(),
  };
}

const FLOORS = {
  permissionMode: 'default',
  executionModel: 'programmatic',
  fanOut: 'workflow',
  substrate: 'sdk',
  quickSubstrate: 'interactive',
  worktreeMode: 'worktree',
  forcedSubstrate: null,
  sprintMaxTasks: {},
  providers: { claude: true, codex: true, omp: false, pi: false },
  promptAppend: undefined,
  defaultModel: 'sonnet',
  launchRuntime: undefined,
  assistant: ['claude-sdk', 'sonnet', null, 'clear-daily'],
  excludedProjects: [],
  summaries: true,
  idleReview: { enabled: true, thresholdMinutes: 5 },
  artifactDir: '.halvoran/artifacts',
  webViewer: { enabled: true, agentObserve: false, agentDrive: false, persistLogin: true },
  visualVerify: VISUAL_VERIFY_DEFAULTS,
  shortcuts: {},
  agents: false,
};

test('every getter has an answer, whatever a hand has written into the file', async () => {
  expect(answers(new ConfigManager())).toEqual(FLOORS);
  const settable = [
    ...['defaultAgentPermissionMode', 'defaultExecutionModel', 'fanOutDispatch', 'defaultSubstrate'],
    ...['quickSessionDefaultSubstrate', 'quickSessionWorktreeMode', 'interactivePtyOnly', 'demoMode'],
    ...['sprintMaxTasks', 'agentProviderAccess', 'veskMode', 'systemPromptAppend', 'defaultModel'],
    ...['defaultAgentRuntime', 'assistantRuntime', 'assistantModel', 'assistantContextRetention'],
    ...['assistantExcludedProjectPaths', 'sessionSummaryEnabled', 'idleSessionReview', 'artifactCommitDir'],
    ...['webViewer', 'visualVerify', 'keyboardShortcuts', 'agents', 'cloud', 'runTypeDefaults'],
  ];
  for (const nonsense of [null, 42, '  ', [null], { enabled: 'no', sdk: 'twenty', claude: 0 }]) {
    const manager = await startedManager(Object.fromEntries(settable.map((key) => [key, nonsense])));
    const { shortcuts, ...others } = answers(manager);
    expect(others).toEqual({ ...FLOORS, shortcuts: undefined });
    expect(resolveShortcut('newSession', shortcuts)).toBe('mod+n');
  }
});

test.each<[Partial<AppConfig>, Partial<Record<keyof typeof FLOORS, unknown>>]>([
  [{ defaultAgentPermissionMode: 'acceptEdits' }, { permissionMode: 'acceptEdits' }],
  [{ sprintMaxTasks: { sdk: 12.9, interactive: 5000 } }, { sprintMaxTasks: { sdk: 12, interactive: 50 } }],
  [{ interactivePtyOnly: true }, { forcedSubstrate: 'interactive' }],
  [{ interactivePtyOnly: true, demoMode: true }, { forcedSubstrate: 'sdk' }],
  [{ agentProviderAccess: { claude: false, codex: false, pi: true } }, {}],
  [
    { agentProviderAccess: { claude: false, pi: true }, veskMode: true },
    { providers: { claude: false, codex: true, omp: false, pi: true } },
  ],
  [{ assistantModel: 'fable' }, { assistant: ['claude-sdk', 'fable', null, 'clear-daily'] }],
  [
    { defaultAgentRuntime: 'codex-pty', assistantModel: 'gpt-5.3-codex' },
    {
      launchRuntime: 'codex-pty',
      assistant: ['codex-sdk', 'gpt-5.3-codex', 'gpt-5.3-codex', 'clear-daily'],
    },
  ],
  [
    { runTypeDefaults: { quick: { agentRuntime: 'gone' as never } }, defaultAgentRuntime: 'pi-sdk' },
    { launchRuntime: 'pi-sdk' },
  ],
  [
    { assistantRuntime: 'codex-sdk', agentProviderAccess: { codex: false } },
    { providers: { claude: true, codex: false, omp: false, pi: false } },
  ],
  [{ assistantExcludedProjectPaths: [' /a ', '', 7 as never, '/b'] }, { excludedProjects: ['/a', '/b'] }],
  [{ sessionSummaryEnabled: false }, { summaries: false }],
  [{ idleSessionReview: { thresholdMinutes: 0 } }, {}],
  [
    { idleSessionReview: { enabled: false, thresholdMinutes: 15 } },
    { idleReview: { enabled: false, thresholdMinutes: 15 } },
  ],
  [{ artifactCommitDir: ' docs/made ' }, { artifactDir: 'docs/made' }],
  [
    { webViewer: { enabled: false, agentObserve: true, agentDrive: true } },
    { webViewer: { enabled: false, agentObserve: false, agentDrive: false, persistLogin: false } },
  ],
  [
    { visualVerify: { enabled: true, devServerPorts: [1234, 0, 5678], mobileSimSlots: 9 } },
    {
      visualVerify: {
        ...VISUAL_VERIFY_DEFAULTS,
        enabled: true,
        devServerPorts: [1234, 5678],
        mobileSimSlots: 9,
      },
    },
  ],
  [{ agents: { enabled: true } }, { agents: true }],
])('%j', async (settings, expected) => {
  expect(answers(await startedManager(settings))).toEqual({ ...FLOORS, ...expected });
});

test.each([
  ['http://127.0.0.1:4000/', 'http://127.0.0.1:4000', 0],
  ['https://cloud.acme.dev/', 'https://cloud.acme.dev', 0],
  ['production', CLOUD_PRODUCTION_ORIGIN, 0],
  ['', CLOUD_STAGING_ORIGIN, 0],
  ['http://cloud.acme.dev:4000', CLOUD_STAGING_ORIGIN, 1],
  ['http://127.0.0.1', CLOUD_STAGING_ORIGIN, 1],
  ['https://me:secret@cloud.acme.dev', CLOUD_STAGING_ORIGIN, 1],
  ['https://cloud.acme.dev/path', CLOUD_STAGING_ORIGIN, 1],
  [{ host: 'x' }, CLOUD_STAGING_ORIGIN, 1],
])('the cloud of a development build, with %j set', async (origin, resolved, warnings) => {
  const logger = recordingLogger();
  const manager = await startedManager({ cloud: { origin } }, logger);
  expect([manager.getCloudOrigin(), manager.getCloudOrigin()]).toEqual([resolved, resolved]);
  expect(logger.lines).toHaveLength(warnings);
  setHostApplication({ isPackaged: true });
  expect(manager.getCloudOrigin()).toBe(CLOUD_PRODUCTION_ORIGIN);
});
