/*
 * Checks how a launch picks its model and runtime from the settings: the choice for this kind of
 * run comes first, then the one for all, and without either it is `opus`.
 */
import { expect, test } from 'vitest';
import { launchOptions } from './launchOptions';

test.each([
  ['nothing was chosen', {}, { model: 'opus' }],
  ['the model is only white space', { defaultLaunchModel: '  ' }, { model: 'opus' }],
  ['one model is for all', { defaultLaunchModel: ' haiku ' }, { model: 'haiku' }],
  [
    'this workflow has its own',
    { defaultLaunchModel: 'haiku', runTypeDefaults: { 'workflow:flow': { model: 'sonnet' } } },
    { model: 'sonnet' },
  ],
  [
    'a runtime can carry runs',
    { defaultAgentRuntime: 'codex-sdk' },
    { model: 'opus', agentRuntime: 'codex-sdk' },
  ],
  ['a runtime cannot', { defaultAgentRuntime: 'codex-pty' }, { model: 'opus' }],
] as const)('a launch when %s', (_, settings, options) => {
  // For `codex-pty` the expected options have no `agentRuntime`, so the case fails if
  // `launchOptions` lets that name through.
  expect(launchOptions('workflow:flow', 'acceptEdits', settings)).toEqual({
    permissionMode: 'acceptEdits',
    substrate: 'sdk',
    ...options,
  });
});
