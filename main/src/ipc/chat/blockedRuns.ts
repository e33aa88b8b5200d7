import { ApprovalRouter } from '../../orchestrator/approvalRouter';
import { QuestionRouter } from '../../orchestrator/questionRouter';
import { AGENT_LANES } from '../../services/panelLanes';
import { isAskingTerminal } from '../../services/panels/laneSeams';
import { type LaneManagers, managerOfLane } from './laneManagers';

/** The runs whose agents wait for the user's leave or answer. Those in terminals ask on their own screens. */
export function getBlockedRunIds(managers: LaneManagers): Set<string> {
  const waiting = [
    ...ApprovalRouter.getInstance().getPending(),
    ...QuestionRouter.getInstance().getPending(),
  ].map(({ runId }) => runId);
  const inTerminals = AGENT_LANES.flatMap((lane) => {
    const manager = managerOfLane(managers, lane);
    return manager && isAskingTerminal(manager) ? [...manager.getAwaitingInputRunIds()] : [];
  });
  return new Set([...waiting, ...inTerminals]);
}
