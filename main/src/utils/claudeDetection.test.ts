/*
 * Runs both detections against made-up installations. The tool is a small shell script that prints
 * a version or fails; the sign-in search gets a temporary home folder and a machine whose
 * platform, environment and keychain a row can replace. Where a row leaves several traces, the
 * expected source shows which one goes first.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { type ClaudeCredentialMachine, detectClaudeBinary, detectClaudeCredentials } from './claudeDetection';
import { clearShellPathCache, setAdditionalPathsSource } from './shellPath';

function tool(script: string): string {
  const path = join(temporaryFolder(), 'claude');
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('the configured tool counts alone, otherwise the PATH is searched', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const path = tool('echo "2.1.358 (Claude Code)"');
  expect(await detectClaudeBinary(path)).toEqual({ found: true, path, version: '2.1.358' });
  // Being executable decides `found`, and running well decides `version`, so a tool that ends with
  // 1 is found without one.
  const broken = tool('exit 1');
  expect(await detectClaudeBinary(broken)).toEqual({ found: true, path: broken, version: null });

  vi.stubEnv('SHELL', '/bin/sh');
  setAdditionalPathsSource(() => [join(path, '..')]);
  clearShellPathCache();
  expect(await detectClaudeBinary()).toMatchObject({ found: true });
  // An absolute path that leads nowhere does not fall back to the PATH, where a `claude` was found
  // just now.
  expect(await detectClaudeBinary('/no/such/claude')).toEqual({ found: false, path: null, version: null });
});

const keychain = (answer: () => boolean): Partial<ClaudeCredentialMachine> => ({
  platform: 'darwin',
  succeeds: async () => answer(),
});
const has = () => true;
const hasNot = () => false;
/**
 * As the keychain's answer this becomes a rejection, which counts as "no entry", and the search
 * goes on to the API key. As `homeDir` it ends the whole search, so the same key is not even
 * looked at.
 */
const cannotStart = () => {
  throw new Error('EMFILE');
};
const withKey = { env: { ANTHROPIC_API_KEY: 'made-up' } };
const ada = '{"oauthAccount":{"emailAddress":"ada@example.com","displayName":"Ada"}}';
const nobody = { found: false, source: null, account: null };

test.each<[string, { config?: string; credentials?: string }, Partial<ClaudeCredentialMachine>, object]>([
  [
    'the keychain, with the name',
    { config: ada },
    keychain(has),
    { source: 'keychain', account: 'ada@example.com' },
  ],
  ['the keychain, nameless', {}, keychain(has), { source: 'keychain', account: null }],
  ['no keychain elsewhere', {}, { succeeds: async () => true }, nobody],
  ['a keychain that fails', {}, { ...keychain(cannotStart), ...withKey }, { source: 'env', account: null }],
  ['the credentials', { credentials: '{}', config: ada }, {}, { source: 'credentialsFile' }],
  ['empty credentials', { credentials: '' }, {}, nobody],
  ['the settings', { config: ada }, withKey, { source: 'claudeConfig', account: 'ada@example.com' }],
  [
    'an unnamed account',
    { config: '{"oauthAccount":{"accountUuid":"u"}}' },
    {},
    { found: true, account: null },
  ],
  ['a bare user id', { config: '{"userID":"u"}' }, {}, { source: 'claudeConfig', account: null }],
  ['a signed-out account', { config: '{"oauthAccount":{},"userID":null}' }, {}, nobody],
  ['damaged settings', { config: '{"oauthAcc' }, keychain(hasNot), nobody],
  ['settings of another kind', { config: 'null' }, {}, nobody],
  ['no home', {}, { ...withKey, homeDir: cannotStart }, nobody],
])('a sign-in is recognised by its traces: %s', async (_, files, machine, expected) => {
  const home = temporaryFolder();
  mkdirSync(join(home, '.claude'));
  if (files.config !== undefined) writeFileSync(join(home, '.claude.json'), files.config);
  // The comparison with undefined lets an empty string through: that row needs a file of size 0,
  // which must not count as a login.
  if (files.credentials !== undefined)
    writeFileSync(join(home, '.claude/.credentials.json'), files.credentials);
  // These defaults keep the real home and environment of whoever runs the tests out of the result.
  // `succeeds` can stay the real one, because the keychain is asked on macOS alone.
  const answer = await detectClaudeCredentials({
    platform: 'linux',
    env: {},
    homeDir: () => home,
    ...machine,
  });
  expect(answer).toMatchObject(expected);
});
