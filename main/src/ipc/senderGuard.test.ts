/*
 * Checks which frames may send requests to the main process. Three configurations are built once
 * and shared by a table of addresses, and each address is tried both as a top frame and as a
 * sub-frame.
 */
import { expect, test } from 'vitest';
import type { ShellFrame } from '../shell';
import { isTrustedSender, resolveSenderGuardConfig } from './senderGuard';

const pageUrl = 'file:///opt/halvoran/renderer/index.html';
/**
 * With an empty environment the default port 4521 applies, which the development rows rely on.
 */
const packaged = resolveSenderGuardConfig(false, pageUrl, {});
const development = resolveSenderGuardConfig(true, pageUrl, {});
const otherPort = resolveSenderGuardConfig(true, pageUrl, { HALVORAN_RENDERER_PORT: '4599' });

/**
 * The cast is needed because only the members that the guard reads are filled in.
 */
const frameAt = (url: string, parent: ShellFrame | null = null) =>
  ({ url, parent, isDestroyed: () => false }) as ShellFrame;

test.each([
  [packaged, pageUrl, true],
  [packaged, `${pageUrl}?a=1#/inbox`, true],
  [packaged, 'file:///opt/halvoran/renderer/other.html', false],
  [packaged, 'file:///tmp/index.html', false],
  [packaged, 'http://localhost:4521/', false],
  [packaged, 'not an address', false],
  [development, 'http://localhost:4521/', true],
  [development, 'http://localhost:4521/index.html', true],
  [development, 'http://127.0.0.1:4521/', false],
  [development, 'http://localhost:5173/', false],
  [development, 'https://localhost:4521/', false],
  [development, pageUrl, false],
  [otherPort, 'http://localhost:4599/', true],
  [otherPort, 'http://localhost:4521/', false],
])('%o takes the top frame at %s: %s', (config, url, isTrusted) => {
  expect(isTrustedSender({ frame: frameAt(url) }, config)).toBe(isTrusted);
  // The same address inside a parent is refused in every row, even where the parent shows the
  // program's own page.
  expect(isTrustedSender({ frame: frameAt(url, frameAt(pageUrl)) }, config)).toBe(false);
});

test('a sender without a frame is nobody', () => {
  expect(isTrustedSender({ frame: null }, packaged)).toBe(false);
});
