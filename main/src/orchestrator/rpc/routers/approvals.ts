/*
 * Lists the approvals that are waiting, answers one of them, or gives a single allow or deny to
 * all that a run has waiting. Lists are read from the database of the context, while answers go
 * through the shared ApprovalRouter instance. An approval that is no longer there is an error for
 * a single answer, but the bulk path passes over it and goes on.
 */
import { z } from 'zod';
import { selectPendingApprovals } from '../../approvalListing';
import { type ApprovalDecision, ApprovalNotFoundError, ApprovalRouter } from '../../approvalRouter';
import { pendingApprovalsOfRun } from '../../inbox/approvalTable';
import { type RpcContext, requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';

const decision = z.strictObject({
  behavior: z.enum(['allow', 'deny']),
  message: z.string().optional(),
  updatedInput: z.record(z.string(), z.unknown()).optional(),
});
const approvalCodes = codeTable(ApprovalNotFoundError, { not_found: 'NOT_FOUND' });
const ofRun = z.strictObject({ runId: z.string() });

/** Tool calls that wait for a person's leave. */
export const approvalsRouter = router({
  listPending: protectedProcedure.query(({ ctx }) => selectPendingApprovals(requireField(ctx, 'db'))),
  respond: protectedProcedure
    .input(z.strictObject({ approvalId: z.string(), decision }))
    .mutation(async ({ ctx, input }) => {
      // Nothing uses the value; the call refuses a context without a database before the answer is
      // passed on.
      requireField(ctx, 'db');
      const { approvalId, decision } = input;
      await ApprovalRouter.getInstance()
        .respond(approvalId, decision)
        .catch((error) => rethrowAsRpcError(error, approvalCodes));
      return { success: true as const };
    }),
  approveRestOfRun: protectedProcedure
    .input(ofRun)
    .mutation(({ ctx, input }) => decideRestOfRun(ctx, input.runId, { behavior: 'allow' })),
  rejectRestOfRun: protectedProcedure
    .input(ofRun)
    .mutation(({ ctx, input }) => decideRestOfRun(ctx, input.runId, { behavior: 'deny' })),
});

/** Those that stand before the person now. A call that comes later has not been seen by anybody. */
async function decideRestOfRun(ctx: RpcContext, runId: string, given: ApprovalDecision) {
  let decided = 0;
  for (const { id } of pendingApprovalsOfRun(requireField(ctx, 'db'), runId)) {
    try {
      await ApprovalRouter.getInstance().respond(id, given);
      decided += 1;
    } catch (error) {
      // Such a call is not counted: with three pending and one answered elsewhere meanwhile, the
      // result is decided: 2. Other errors end the loop, and nothing here takes back the answers
      // already given.
      if (!(error instanceof ApprovalNotFoundError)) throw error; // somebody else has just decided it
    }
  }
  return { decided };
}
