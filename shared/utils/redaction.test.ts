import { expect, test } from 'vitest';
import { redactHomePath, redactSecrets } from './redaction';

const token = 'Ab3-_'.repeat(9);

test.each([
  ['sk-ant-a and sk-ant-api03-x_Y', 'sk-ant-[REDACTED] and sk-ant-[REDACTED]'],
  [`use sk-${'k'.repeat(30)}`, 'use sk-[REDACTED]'],
  ['Authorization: Bearer abc.def-123', 'Authorization: Bearer [REDACTED]'],
  ['https://me:pw@host/x?y=1', 'https://[REDACTED]@host/x?y=1'],
  ['{"api_key":"0123456789"}', '{"api_key":"[REDACTED]"}'],
  ['DB_PASSWORD=hunter22 GH_TOKEN=abc-123 npm ci', 'DB_PASSWORD=[REDACTED] GH_TOKEN=[REDACTED] npm ci'],
  [`login with ${token}.`, 'login with [REDACTED].'],
  ['the sk-12345 task of fix/login-9f8e7d6c5b4a39281706f5e4d3c2b1a098765432', null],
  ['input_tokens=123456, a token: abcdef', null],
  ['Unexpected token < in JSON at position 0', null],
])('%s', (text, redacted) => expect(redactSecrets(text)).toBe(redacted ?? text));

test.each([
  ["ENOENT: open '/Users/ada/app/a.ts' from /Users/bo", "ENOENT: open '~/app/a.ts' from ~"],
  ['/home/ada/app', '~/app'],
  ['C:\\Users\\Ada Lovelace\\app and C:/Users/bo/x', '~\\app and ~/x'],
  ['GET /users/42', null],
])('%s', (text, redacted) => expect(redactHomePath(text)).toBe(redacted ?? text));

test('a text of nothing but slashes holds nobody up', () => {
  const text = '/'.repeat(300_000); // took a minute
  expect(redactHomePath(text)).toBe(text);
});
