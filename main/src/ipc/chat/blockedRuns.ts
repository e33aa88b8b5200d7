import { ApprovalRouter } from '../../orchestrator/approvalRouter';
import { QuestionRouter } from '../../orchestrator/questionRouter';
import { isAskingTerminal } from '../../services/panels/laneSeams';
import { type LaneManagers, managerOfLane } from './laneManagers';

/** The runs whose agents wait for the user's leave or answer. Claude's terminal asks on its own screen. */
export function getBlockedRunIds(managers: LaneManagers): Set<string> {
  const waiting = [
    ...ApprovalRouter.getInstance().getPending(),
    ...QuestionRouter.getInstance().getPending(),
  ].map(({ runId }) => runId);
  const terminal = managerOfLane(managers, 'claude-interactive');
  return new Set([
    ...waiting,
    ...(terminal && isAskingTerminal(terminal) ? terminal.getAwaitingInputRunIds() : []),
  ]);
}
