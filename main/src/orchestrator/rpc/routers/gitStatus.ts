import { requireField } from '../context';
import type { SessionGitStatus } from '../contracts/gitOps';
import { gitStatusEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

export const gitStatusRouter = router({
  /** How every session's worktree stands, and then each change of that. */
  onChanged: protectedProcedure.subscription(async function* ({ ctx, signal = NEVER_ABORTED }) {
    const loadGitStatuses = requireField(ctx, 'loadGitStatuses');
    const events = eventToAsyncIterable<SessionGitStatus>(gitStatusEvents, 'changed', signal);
    const changes = events[Symbol.asyncIterator]();
    const first = changes.next(); // listens from here on, so that nothing is missed in between
    yield* loadGitStatuses();
    const { value, done } = await first;
    if (done) return;
    yield value;
    yield* changes;
  }),
});
