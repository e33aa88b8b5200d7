/*
 * Runs sign-ins with real child processes. An executable is handed to the service, which spawns
 * it, and the tests watch the state change as output arrives. What depends on the child is awaited
 * with eventually, while start, submitCode and cancel are checked by the state they return at
 * once. The last test goes past the service and asks the status probe directly.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../test/builders';
import { claudeLoginStandIn, SIGN_IN_ADDRESS } from '../../../test/stand-ins/claudeLogin';
import { probeClaudeAuthStatus } from './claudeAccount';
import { ClaudeAuthLoginService } from './claudeAuthLoginService';

/**
 * Without deadlineMs the service gets undefined and falls back to its own ten minutes.
 */
function signIn(executable: string | undefined, deadlineMs?: number) {
  const service = new ClaudeAuthLoginService({
    findExecutable: () => executable,
    logger: recordingLogger(),
    deadlineMs,
  });
  // A failed assertion would otherwise leave the agent running.
  onTestFinished(() => void service.cancel());
  return service;
}

function script(lines: string): string {
  const path = join(temporaryFolder(), 'claude');
  writeFileSync(path, `#!/bin/sh\n${lines}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('the user signs in with an address and a code', async () => {
  const service = signIn(claudeLoginStandIn());
  expect(await service.status()).toMatchObject({ loggedIn: false, email: null });
  expect(service.start().phase).toBe('starting');
  await eventually(() => service.getState().authUrl).toBe(SIGN_IN_ADDRESS);
  // A second start joins the sign-in under way. A fresh one would come back without an address.
  expect(service.start().authUrl).toBe(SIGN_IN_ADDRESS);
  // Blank input is never written to the agent, so the phase stays as it was.
  expect(service.submitCode('  ').phase).toBe('awaiting-code');
  expect(service.submitCode(' right ').phase).toBe('verifying');
  await eventually(() => service.getState()).toMatchObject({
    phase: 'succeeded',
    account: { email: 'ada@example.com', subscriptionType: 'max' },
  });
});

test('a wrong code fails with the words of the agent, and the next sign-in begins anew', async () => {
  const service = signIn(claudeLoginStandIn());
  service.start();
  await eventually(() => service.getState().phase).toBe('awaiting-code');
  service.submitCode('wrong');
  await eventually(() => service.getState().error).toMatch(
    /^The sign-in did not complete \(exit 1\)\..*That is not the code\.$/,
  );
  // The failure has let go of the old process, so this start spawns another, and no address or
  // error of the first may remain.
  expect(service.start()).toEqual({ phase: 'starting', authUrl: null, error: null, account: null });
  expect(service.cancel().phase).toBe('idle');
});

// All rows share the deadline of 300 ms, though it is meant for the last. There exec puts sleep in
// the place of the shell, so that the kill at the deadline reaches sleep itself.
test.each([
  ['no agent', () => undefined, /was not found/],
  ['an agent that does not start', () => '/nowhere/claude', /could not be started/],
  ['an agent that is killed', () => script('kill -9 $$'), /^The sign-in was interrupted \(SIGKILL\)\.$/],
  ['an agent that never ends', () => script('exec sleep 60'), /took too long/],
])('%s ends in a sentence', async (_, install, error) => {
  const service = signIn(install(), 300);
  service.start();
  await eventually(() => service.getState().error).toMatch(error);
  expect(service.getState().phase).toBe('failed');
});

test('an agent that does not know the question leaves it open who is signed in', async () => {
  // The complaint comes on standard output with exit code 1, just as the answer does when nobody
  // is signed in. It is not JSON, so parsing it fails and the probe gives null.
  expect(await probeClaudeAuthStatus(script('echo "error: unknown command \'auth\'"; exit 1'))).toBeNull();
  expect(await probeClaudeAuthStatus('/nowhere/claude')).toBeNull();
});
