/*
 * Checks both ways in which domain errors become RPC errors: through a code table, which puts the
 * domain code before the message, and through the run file mapping, which leaves the message
 * alone.
 */
import { expect, test } from 'vitest';
import { RunFileError } from '../sessions/runFileError';
import { codeTable, rethrowAsRpcError, withRunFileErrorMapping } from './errors';

class LaneError extends Error {
  constructor(readonly code: 'active_runs' | 'not_found') {
    super('The lane is taken.');
  }
}
const laneCodes = codeTable(LaneError, { active_runs: 'CONFLICT', not_found: 'NOT_FOUND' });

test('a domain error keeps its own code in front of its message, any other one passes unchanged', () => {
  const busy = new LaneError('active_runs');
  expect(() => rethrowAsRpcError(busy, laneCodes)).toThrow(
    expect.objectContaining({ code: 'CONFLICT', message: 'active_runs: The lane is taken.', cause: busy }),
  );
  // An instance of no listed class, so the loop over the tables skips it and the final throw
  // passes it on.
  const other = new Error('no such disk');
  expect(() => rethrowAsRpcError(other, laneCodes)).toThrow(other);
});

test('the file explorer learns why a file cannot be shown', async () => {
  const noWorktree = new RunFileError('no-worktree', 'Session has no worktree');
  await expect(withRunFileErrorMapping(() => Promise.reject(noWorktree))).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: 'Session has no worktree',
  });
  // Carries a string `code` but is no `RunFileError`: the class decides, and the very same object
  // must come back.
  const other = Object.assign(new Error('broken'), { code: 'EIO' });
  await expect(withRunFileErrorMapping(() => Promise.reject(other))).rejects.toBe(other);
});
