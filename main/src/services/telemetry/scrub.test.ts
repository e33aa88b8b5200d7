import type { ErrorEvent } from '@sentry/core';
import { expect, test } from 'vitest';
import { scrubBreadcrumb, scrubOutgoingEvent } from './scrub';

const event = (fields: Partial<ErrorEvent>): ErrorEvent => ({ type: undefined, ...fields });
const thrown = (value: string, ...functions: string[]) =>
  event({
    exception: { values: [{ value, stacktrace: { frames: functions.map((name) => ({ function: name })) } }] },
  });
const lostProcess = (reason?: string, platform = 'native') =>
  event({ platform, tags: reason === undefined ? {} : { 'exit.reason': reason } });

test.each([
  ['a console that went away', thrown('write EPIPE', 'Logger.log', 'Writable.write', 'Socket._write'), false],
  ['a broken pipe elsewhere', thrown('write EPIPE', 'TCPConnectWrap.afterConnect'), true],
  ['another error while writing', thrown('write ECONNRESET', 'Writable.write'), true],
  ['a message alone', event({ message: 'write EPIPE' }), true],
  ['a process that we ended', lostProcess('killed'), false],
  ['a process that was done', lostProcess('clean-exit'), false],
  ['a process that crashed', lostProcess('crashed'), true],
  ['a process that is gone without a reason', lostProcess(), true],
  ['an ordinary event with such a tag', lostProcess('killed', 'node'), true],
])('%s', (_, reported, isSent) => {
  expect(scrubOutgoingEvent(reported) !== null).toBe(isSent);
});

test('an event loses what could tell of the person or their code', () => {
  const scrubbed = scrubOutgoingEvent(
    event({
      message: 'at /home/ada/app',
      extra: { prompt: 'secret plan' },
      user: { email: 'ada@example.com' },
      exception: {
        values: [
          {
            type: 'Error',
            value: 'key sk-ant-abc refused',
            mechanism: { type: 'onuncaughtexception', handled: false },
            stacktrace: {
              frames: [{ filename: '/Users/ada/app/a.js', lineno: 3, vars: { plan: 'secret' } }],
            },
          },
        ],
      },
    }),
  );
  expect(scrubbed).toEqual({
    message: 'at ~/app',
    tags: { crash_source: 'uncaught' },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'key sk-ant-[REDACTED] refused',
          mechanism: { type: 'onuncaughtexception', handled: false },
          stacktrace: { frames: [{ filename: '~/app/a.js', lineno: 3 }] },
        },
      ],
    },
  });
});

test('breadcrumbs hold nothing that was printed, and no home folder', () => {
  expect(scrubBreadcrumb({ category: 'console', message: 'const key = 1' })).toBeNull();
  expect(scrubBreadcrumb({ category: 'navigation', message: '/Users/ada/app' })?.message).toBe('~/app');
  const click = { category: 'ui.click' };
  expect(scrubBreadcrumb(click)).toBe(click);
});
