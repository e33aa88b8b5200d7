/**
 * Workflow runs, as the page starts, steers and follows them. Each file holds the procedures of one subject.
 *
 *   start.ts          starts them, and starts failed ones again
 *   queries.ts        what there is to know about them; subscriptions.ts tells when it changes
 *   turns.ts          what the agents of their steps said
 *   control.ts        speaks to them, cancels and pauses them, and begins them anew
 *   sizeGuards.ts     decides about ideas that are too large to plan with others
 *   closeOut.ts       ends those that have a worktree of their own
 *   agentTargets.ts   sends their agents elsewhere after a limit
 *   terminalRelay.ts  types into the terminals of agents
 */
import { router } from '../../procedures';
import { agentTargetProcedures } from './agentTargets';
import { closeOutProcedures } from './closeOut';
import { controlProcedures } from './control';
import { queryProcedures } from './queries';
import { sizeGuardProcedures } from './sizeGuards';
import { startProcedures } from './start';
import { subscriptionProcedures } from './subscriptions';
import { terminalRelay } from './terminalRelay';
import { turnProcedures } from './turns';

export { setAgentTargetDeps } from './agentTargets';
export { setRunCloseoutDeps } from './closeOut';
export { type RunControl, setRunControlDeps } from './control';
export { type StartRunDeps, setStartRunDeps } from './start';
export { type RelayDeps, setRelayDeps } from './terminalRelay';

export const runsRouter = router({
  ...startProcedures,
  ...queryProcedures,
  ...subscriptionProcedures,
  ...turnProcedures,
  ...controlProcedures,
  ...agentTargetProcedures,
  ...sizeGuardProcedures,
  ...closeOutProcedures,
  ...terminalRelay,
});
