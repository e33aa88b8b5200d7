/*
 * Checks which reason is given when several things stand in the way at once, and thereby the order
 * of the checks: provider, sign-in, program, terminal.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { runClaudeSdkSessionPreflights } from './claudeSdkPreflight';

// A row names just what differs from the defaults below, which leave one obstacle, the forced
// terminal. The first three rows thus have two obstacles each, and the earlier check must win.
test.each([
  ['a provider that is off, whatever else is wrong', { isOn: false }, 'provider_disabled'],
  ['nobody who is signed in', { key: '' }, 'claude_not_detected'],
  ['no program, although the terminal is forced too', { path: '/nowhere/claude' }, 'claude_not_detected'],
  ['a terminal that is forced', {}, 'interactive_pty_only'],
  ['nothing in the way', { isTerminalForced: false }, 'ok'],
])('a session that finds %s', async (_, machine, reason) => {
  const {
    isOn = true,
    key = 'key',
    path = process.execPath,
    isTerminalForced = true,
  } = machine as {
    isOn?: boolean;
    key?: string;
    path?: string;
    isTerminalForced?: boolean;
  };
  vi.stubEnv('ANTHROPIC_API_KEY', key);
  onTestFinished(() => void vi.unstubAllEnvs());
  const answer = await runClaudeSdkSessionPreflights({
    isAgentProviderEnabled: () => isOn,
    isInteractivePtyOnly: () => isTerminalForced,
    getConfig: () => ({ claudeExecutablePath: path }) as never,
  });
  expect(answer.ok ? 'ok' : answer.reason).toBe(reason);
});
