import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { inBackground } from './background';

test('background work that fails is logged and disturbs nobody', async () => {
  const logger = recordingLogger();
  inBackground('reading the status', logger, () => {
    throw new Error('no such folder');
  });
  await vi.waitFor(() => expect(logger.lines).toEqual(['warn: reading the status failed']));
});
