/**
 * Workflow runs, as the page starts, steers and follows them. Each file holds the procedures of one subject.
 *
 *   start.ts          starts them
 *   control.ts        cancels and pauses them, and begins them anew
 *   terminalRelay.ts  types into the terminals of agents
 */
import { router } from '../../procedures';
import { controlProcedures } from './control';
import { startProcedures } from './start';
import { terminalRelay } from './terminalRelay';

export { type RunControl, setRunControlDeps } from './control';
export { type StartRunDeps, setStartRunDeps } from './start';
export { type RelayDeps, setRelayDeps } from './terminalRelay';

export const runsRouter = router({ ...startProcedures, ...controlProcedures, ...terminalRelay });
