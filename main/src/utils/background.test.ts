/*
 * Checks that an error thrown by background work does not reach the caller and ends up as one
 * logged warning.
 */
import { test } from 'vitest';
import { eventually, recordingLogger } from '../../../test/builders';
import { inBackground } from './background';

test('background work that fails is logged and disturbs nobody', async () => {
  const logger = recordingLogger();
  inBackground('reading the status', logger, () => {
    throw new Error('no such folder');
  });
  await eventually(() => logger.lines).toEqual(['warn: reading the status failed']);
});
