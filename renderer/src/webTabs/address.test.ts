/*
 * Checks that completeAddress gives local hosts, numeric addresses and bare names http, other
 * names https, and leaves text with a scheme as it is, apart from trimmed spaces.
 */
import { expect, test } from 'vitest';
import { completeAddress } from './address';

test.each([
  ['localhost:5173', 'http://localhost:5173'],
  ['localhost:5173/deliveries?all', 'http://localhost:5173/deliveries?all'],
  ['127.0.0.1:80', 'http://127.0.0.1:80'],
  ['[::1]:3000/', 'http://[::1]:3000/'],
  ['printer', 'http://printer'],
  [' example.org/a ', 'https://example.org/a'],
  ['example.org:8443', 'https://example.org:8443'],
  ['http://example.org', 'http://example.org'],
  ['file:///etc/passwd', 'file:///etc/passwd'],
])('"%s" means %s', (typed, address) => {
  expect(completeAddress(typed)).toBe(address);
});
