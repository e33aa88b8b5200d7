/*
 * Changes a shortcut in the settings of a started application and expects the page to show the new
 * key after a reload.
 */
import { expect, test } from 'vitest';
import { startApp } from '../test/app';

test('the page shows the keys that the settings name', async () => {
  const { page, rpc } = await startApp();
  await page.getByText('Ctrl+N').first().waitFor();
  await rpc.halvoran.config.update.mutate({ keyboardShortcuts: { newSession: 'mod+shift+k' } });
  await page.reload();
  await page.getByText('Ctrl+Shift+K').first().waitFor();
  // The new key is already on show, so zero cannot mean a page still empty.
  expect(await page.getByText('Ctrl+N').count()).toBe(0);
});
