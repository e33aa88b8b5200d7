/*
 * Checks the rules for navigating sub-frames, first one by one and then together in
 * `judgeFrameNavigation`, with plain objects in the role of frames. The registered origins live in
 * the module and are shared by the tests, so a test that registers one takes it out again.
 */
import { expect, test } from 'vitest';
import {
  isExternallyOpenable,
  judgeFrameNavigation,
  registerScriptedFrameOrigin,
  shouldBlockArtifactFrameNavigation,
  shouldBlockScriptedFrameNavigationFromRegistry,
  unregisterScriptedFrameOrigin,
} from './frameNavigationGuard';

const prototype = 'http://127.0.0.1:51733';

// Another port is another origin, and a target that cannot be parsed has no origin at all, so both
// are stopped. The last frame runs at an origin that was not registered, so this rule leaves it
// alone.
test.each([
  [`${prototype}/token/`, `${prototype}/token/next`, false],
  [`${prototype}/token/`, 'https://example.com/?data=1', true],
  [`${prototype}/token/`, 'http://127.0.0.1:51734/', true],
  [`${prototype}/token/`, 'not an address', true],
  ['http://localhost:3000/', 'https://example.com/', false],
])('a scripted frame at %s going to %s is stopped: %s', (frameUrl, targetUrl, isStopped) => {
  registerScriptedFrameOrigin(prototype);
  expect(shouldBlockScriptedFrameNavigationFromRegistry(frameUrl, targetUrl, false)).toBe(isStopped);
  unregisterScriptedFrameOrigin(prototype);
  expect(shouldBlockScriptedFrameNavigationFromRegistry(frameUrl, targetUrl, false)).toBe(false);
});

test.each([
  ['about:srcdoc', 'about:blank', false, false],
  ['about:srcdoc', 'https://example.com/', false, true],
  ['about:srcdoc', 'data:text/html,x', false, true],
  ['about:srcdoc', 'https://example.com/', true, false],
  ['http://localhost:3000/', 'https://example.com/', false, false],
])('a frame at %s going to %s (top frame: %s) is stopped: %s', (frameUrl, targetUrl, isTop, isStopped) => {
  expect(shouldBlockArtifactFrameNavigation(frameUrl, targetUrl, isTop)).toBe(isStopped);
});

test('a script gets nothing out through a blank frame that it makes', () => {
  const page = { url: 'file:///opt/halvoran/index.html', parent: null };
  const scripted = { url: `${prototype}/token/`, parent: page };
  // Neither the blank frame nor its `about:srcdoc` parent has a web address, so the climb through
  // the parents ends at the scripted frame, whose origin then decides.
  const blank = { url: '', parent: { url: 'about:srcdoc', parent: scripted } };
  registerScriptedFrameOrigin(prototype);
  expect(judgeFrameNavigation(blank, 'https://example.com/?data=1', false)).toBe('cancel');
  expect(judgeFrameNavigation(blank, `${prototype}/token/part`, false)).toBe('proceed');
  unregisterScriptedFrameOrigin(prototype);

  // Above this frame there is just a `file:` page, so no scripted origin applies and the mockup
  // rule decides: a web link goes to the browser, a `file:` link is cancelled.
  const mockup = { url: 'about:srcdoc', parent: page };
  expect(judgeFrameNavigation(mockup, 'https://example.com/', false)).toBe('openOutside');
  expect(judgeFrameNavigation(mockup, 'file:///etc/passwd', false)).toBe('cancel');
  expect(judgeFrameNavigation(page, 'https://example.com/', true)).toBe('proceed');
});

test('only web addresses are opened outside', () => {
  const urls = [
    'http://a.example',
    'https://a.example',
    'file:///etc/passwd',
    'javascript:alert(1)',
    'mailto:a@b',
    '',
  ];
  expect(urls.filter(isExternallyOpenable)).toEqual(['http://a.example', 'https://a.example']);
});
