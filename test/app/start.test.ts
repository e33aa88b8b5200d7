import { expect, test } from 'vitest';
import { startApp } from '.';

test('the program opens its window, answers the page and quits', async () => {
  const app = await startApp();
  expect(await app.page.title()).toBe('Halvoran');
  expect(await app.page.locator('#root > *').count()).toBeGreaterThan(0);
  expect(await app.rpc.halvoran.health.mcpServer.query()).toEqual({ status: 'starting', restartAttempts: 0 });
  expect(await app.quit()).toBe(0);
});
