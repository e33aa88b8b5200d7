/**
 * Workflow runs, as the page starts, steers and follows them. Each file holds the procedures of one subject.
 *
 *   terminalRelay.ts  types into the terminals of agents
 */
import { router } from '../../procedures';
import { terminalRelay } from './terminalRelay';

export { type RelayDeps, setRelayDeps } from './terminalRelay';

export const runsRouter = router({ ...terminalRelay });
