import { expect, test } from 'vitest';
import { isPtyLane, resolvePanelLane } from './panelLanes';

test.each([
  ['claude-sdk', 'sdk', undefined, 'claude-sdk'],
  ['claude-sdk', 'interactive', undefined, 'claude-interactive'],
  ['codex-pty', 'interactive', undefined, 'codex-pty'],
  [undefined, 'interactive', undefined, 'claude-interactive'],
  // rows from before the substrate was stored
  ['codex-pty', null, undefined, 'codex-pty'],
  ['pi-pty', null, undefined, 'pi-pty'],
  ['claude-interactive', null, undefined, 'claude-sdk'],
  // panels with a choice of their own
  ['codex-sdk', 'sdk', 'interactive', 'codex-pty'],
  ['codex-pty', 'interactive', 'sdk', 'codex-sdk'],
  ['claude-sdk', 'interactive', 'sdk', 'claude-sdk'],
  // a record that makes no sense must not stop its session
  ['gemini-sdk', 'telepathy', undefined, 'claude-sdk'],
])('a session on %s (%s) with a panel of its own choice %s runs on %s', (runtime, substrate, own, lane) => {
  expect(resolvePanelLane({ agent_runtime: runtime, substrate }, { substrate: own })).toBe(lane);
});

test('a chat without any record runs on the structured Claude lane', () => {
  expect(resolvePanelLane(undefined, null)).toBe('claude-sdk');
  expect(isPtyLane('claude-sdk')).toBe(false);
  expect(isPtyLane('claude-interactive')).toBe(true);
});
