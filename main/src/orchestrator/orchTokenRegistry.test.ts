import { expect, test } from 'vitest';
import { OrchTokenRegistry } from './orchTokenRegistry';

test('a run has one token, and only that token opens it', () => {
  const registry = new OrchTokenRegistry();
  expect(registry.verify('run', '')).toBe(false);

  const token = registry.mint('run');
  const otherToken = registry.mint('other run');
  expect(token).toMatch(/^[0-9a-f]{64}$/);
  expect(registry.mint('run')).toBe(token);
  expect(registry.verify('run', token)).toBe(true);

  const wrong = [otherToken, token.slice(0, -1), `${token}0`, token.toUpperCase(), '', undefined, 7, [token]];
  for (const presented of wrong) expect(registry.verify('run', presented)).toBe(false);
  expect(registry.verify('unknown run', token)).toBe(false);

  registry.revoke('run');
  expect(registry.verify('run', token)).toBe(false);
  expect(registry.mint('run')).not.toBe(token);
});
