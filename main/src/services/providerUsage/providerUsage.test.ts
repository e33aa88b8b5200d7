/*
 * Checks the usage meters from a provider's report to the state that is shown. Reports enter a
 * ProviderUsageStore through the process-wide Codex observer, its own record methods or a
 * ProviderUsagePoller, and the tests then compare what getState returns. One test leaves the store
 * out and looks at the answer of askClaudeUsage alone. Time is passed in as an argument; where a
 * path reads the real clock, reset times lie far ahead so that the windows stay live.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UsageWindow } from '../../../../shared/types/providerUsage';
import { agentEnvironment, claudeExecutable } from '../../../../test/agents';
import { migratedDatabaseService, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { recordedTurn } from '../../../../test/turns';
import {
  askClaudeUsage,
  observeCodexNotification,
  PROVIDER_USAGE_PREFERENCE_KEY,
  ProviderUsagePoller,
  ProviderUsageStore,
  setProviderUsageStore,
} from '.';

const NOW = Date.parse('2026-08-25T18:00:00Z');
const RESET = '2026-08-25T19:09:59.822085+00:00';
/**
 * In whole seconds this is 19:10:00, about 0.18 s after RESET; the two must still count as one
 * window.
 */
const RESET_SECONDS = 1_787_685_000; // the same moment, as a running agent tells it

afterEach(() => setProviderUsageStore(undefined));

const storeOf = (preferences?: ConstructorParameters<typeof ProviderUsageStore>[1]) =>
  new ProviderUsageStore(recordingLogger(), preferences);

const codexLimits = (primary: object | null, secondary: object | null = null, limitId = 'codex') => ({
  rateLimits: { limitId, primary, secondary, planType: 'plus' },
});

/**
 * Null limits with rateLimitsAvailable true stand for a provider that could not be reached, with
 * false for an account that has no limits.
 */
const claudeAnswer = (rateLimits: unknown, rateLimitsAvailable = true) => ({
  subscriptionType: 'max',
  rateLimitsAvailable,
  rateLimits,
});

function percents(windows: readonly UsageWindow[] | undefined) {
  return windows?.map(({ label, usedPercent }) => `${label} ${usedPercent}`);
}

test('Codex names all of its windows each time', () => {
  const store = storeOf();
  setProviderUsageStore(store);
  const tell = (params: unknown) => observeCodexNotification('account/rateLimits/updated', params);
  // In seconds, over 31 years after NOW: observeCodexNotification passes no time on, so the store
  // judges these windows by the real clock.
  const later = NOW / 1000 + 1e9;
  tell(codexLimits({ usedPercent: 2, windowDurationMins: 10_080, resetsAt: later }));
  tell(codexLimits({ usedPercent: 99 }, null, 'premium'));
  expect(store.getState().codex).toMatchObject({ planType: 'plus', windows: [{ label: 'Weekly' }] });
  tell(
    codexLimits(
      { usedPercent: 10, windowDurationMins: 300, resetsAt: later },
      { usedPercent: 250, windowDurationMins: 120, resetsAt: later },
    ),
  );
  // The weekly window is gone because the last report did not name it. 250 is cut to 100, and the
  // fuller window comes first.
  expect(percents(store.getState().codex?.windows)).toEqual(['2-hour window 100', '5-hour session 10']);

  for (const event of recordedTurn('codex')) {
    const { method, params } = (event as { raw?: { method: string; params: unknown } }).raw ?? {};
    if (method) observeCodexNotification(method, params);
  }
  // The recorded reports must have replaced the two far-off windows, which would otherwise still
  // be live, and have left nothing live themselves.
  expect(store.getState()).toEqual({});
});

test('a running Claude refreshes a polled window and replaces only what it knows', () => {
  const store = storeOf();
  store.recordClaudeUsagePoll(claudeAnswer({ five_hour: { utilization: 42, resets_at: RESET } }), NOW);
  const told = { status: 'allowed', rateLimitType: 'five_hour', resetsAt: RESET_SECONDS };
  store.recordClaudeRateLimit(told, NOW + 1000);
  const window = () => store.getState(NOW + 3000).claude?.windows[0];
  // This event carried no utilization, so the 42 keeps its source and time while observedAtMs
  // moves on.
  expect(window()).toMatchObject({
    usedPercent: 42,
    percentSource: 'poll',
    percentObservedAtMs: NOW,
    observedAtMs: NOW + 1000,
  });
  // The stream tells a fraction where the poll tells a percentage: 0.85 becomes 85.
  store.recordClaudeRateLimit({ ...told, utilization: 0.85 }, NOW + 2000);
  expect(window()).toMatchObject({ usedPercent: 85, percentSource: 'stream', status: 'high' });
  // A reset 18,000 s (5 hours) later means a new window, to which the 85 does not apply.
  store.recordClaudeRateLimit({ ...told, resetsAt: RESET_SECONDS + 18_000 }, NOW + 3000);
  expect(window()).toMatchObject({ usedPercent: null });
  expect(store.getState(Date.parse(RESET) + 30_000_000)).toEqual({});
});

test('a poll brings the windows of single models and what is spent, as the provider says it', () => {
  const store = storeOf();
  const money = (amount_minor: number) => ({ amount_minor, currency: 'USD', exponent: 2 });
  const weekly = { seven_day: { utilization: 10, resets_at: RESET }, seven_day_opus: { utilization: null } };
  // Only the first entry yields a window, its name trimmed; a blank name or a missing utilization
  // drops the others.
  const model_scoped = [
    { display_name: ' Fable ', utilization: 20, resets_at: RESET },
    { display_name: ' ', utilization: 20 },
    { display_name: 'Other' },
  ];
  // 13.93 spent of 10.00, in minor units. The percent stays the provider's 100 and is not worked
  // out as 139.
  const spend = { used: money(1393), limit: money(1000), percent: 100, enabled: true, disabled_reason: null };
  store.recordClaudeUsagePoll(claudeAnswer({ ...weekly, model_scoped, spend }), NOW);
  const claude = () => store.getState(NOW).claude;
  expect(percents(claude()?.windows)).toEqual(['Weekly (Fable) 20', 'Weekly 10']);
  expect(claude()?.spend).toMatchObject({ usedMinor: 1393, limitMinor: 1000, percent: 100 });

  // A poll without model_scoped keeps the known Fable window, and one that brought no limits
  // changes nothing.
  store.recordClaudeUsagePoll(claudeAnswer(weekly), NOW);
  store.recordClaudeUsagePoll(claudeAnswer(null), NOW);
  expect(percents(claude()?.windows)).toEqual(['Weekly (Fable) 20', 'Weekly 10']);
  // Here the null is an answer and not a failure, so the windows are emptied.
  store.recordClaudeUsagePoll(claudeAnswer(null, false), NOW);
  expect(claude()).toBeUndefined();
});

test('the meters outlast a start of the program, but for what has reset or was written by another release', () => {
  const database = migratedDatabaseService();
  const store = storeOf(database);
  store.recordClaudeUsagePoll(claudeAnswer({ five_hour: { utilization: 42, resets_at: RESET } }), NOW);
  // Does not wait for the 5 s timer; NOW is passed because only windows live at that time are
  // written.
  store.flush(NOW);
  const next = (at: number) => {
    const restored = storeOf(database);
    restored.hydrate(at);
    return restored.getState(at);
  };
  expect(next(NOW)).toEqual(store.getState(NOW));
  expect(next(Date.parse(RESET) + 1)).toEqual({});
  const stored = database.getUserPreference(PROVIDER_USAGE_PREFERENCE_KEY) ?? '';
  // Broken JSON, another version, and one window without its kind, which is enough to void the
  // whole text.
  for (const damaged of [
    '{',
    stored.replace('"version":1', '"version":2'),
    stored.replace('"kind"', '"x"'),
  ]) {
    database.setUserPreference(PROVIDER_USAGE_PREFERENCE_KEY, damaged);
    expect(next(NOW)).toEqual({});
  }
});

test('nothing that fails here reaches the agent that reported', () => {
  const broken = () => {
    throw new Error('The disk is full.');
  };
  const store = storeOf({ getUserPreference: broken, setUserPreference: broken });
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => logged.mockRestore());
  // Throws only after the report is in memory, so the meters are still there at the end.
  store.events.on('changed', broken);
  store.hydrate();
  store.recordClaudeUsagePoll(claudeAnswer({ five_hour: { utilization: 42, resets_at: RESET } }), NOW);
  store.flush();
  expect(store.getState(NOW).claude).toBeDefined();
});

test('an account without a subscription has no meters', async () => {
  const environment = () => agentEnvironment('http://127.0.0.1:9', temporaryFolder());
  const usage = await askClaudeUsage({ findExecutable: claudeExecutable, environment });
  expect(usage).toEqual({ subscriptionType: null, rateLimitsAvailable: false, rateLimits: null });
});

test('providers are asked side by side, seldom, and each for itself', async () => {
  const store = storeOf();
  const logger = recordingLogger();
  const askClaude = vi.fn(() => new Promise<never>(() => {}));
  const poller = new ProviderUsagePoller({
    store,
    askClaude,
    askCodex: async () => codexLimits({ usedPercent: 5, windowDurationMins: 300, resetsAt: 1e10 }),
    logger,
    timeoutMs: 20,
  });
  // The second call joins the running refresh although its time is 100 s on.
  await Promise.all([poller.refresh(NOW), poller.refresh(NOW + 100_000)]);
  // The interval counts from the start at NOW: 59 s is too soon, 60 s asks again.
  await poller.refresh(NOW + 59_000);
  expect(askClaude).toHaveBeenCalledTimes(1);
  expect(store.getState().codex?.windows[0]).toMatchObject({ percentSource: 'poll', usedPercent: 5 });
  expect(logger.lines).toEqual(['debug: [ProviderUsage] Claude usage is not known']);
  await poller.refresh(NOW + 60_000);
  expect(askClaude).toHaveBeenCalledTimes(2);
});
