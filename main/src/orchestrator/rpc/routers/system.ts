/*
 * Answers with the system snapshot of a project, built from a provider that is shared by the whole
 * module; as long as none is set, the page gets the starting snapshot instead of an error.
 */
import { z } from 'zod';
import { buildSystemSnapshot, type SystemSnapshotProvider, startingSnapshot } from '../../system';
import { protectedProcedure, router } from '../procedures';

let provider: SystemSnapshotProvider | undefined;

/** Called once the services behind the snapshot stand. */
export function setSystemSnapshotProvider(next: SystemSnapshotProvider | undefined): void {
  provider = next;
}

export const systemRouter = router({
  snapshot: protectedProcedure
    .input(z.object({ projectId: z.int() }))
    .query(({ input }) => (provider ? buildSystemSnapshot(provider, input.projectId) : startingSnapshot())),
});
