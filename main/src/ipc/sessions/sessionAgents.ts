import type { ToolPanel } from '../../../../shared/types/panels';
import type { DbSession } from '../../database';
import type { OmpSessionManager } from '../../orchestrator/omp';
import { resolvePanelLane } from '../../services/panelLanes';
import type { AbstractCliManager } from '../../services/panels/cli/AbstractCliManager';
import type { Chats } from '../chat';
import { type LaneManagers, managerOfLane } from '../chat/laneManagers';

/**
 * Ends the agents behind these tabs, and resolves once they have ended. Rejects when one of them could not be
 * stopped, after all others were.
 */
export type StopSessionAgents = (
  session: Pick<DbSession, 'agent_runtime' | 'substrate' | 'chat_run_id'>,
  panels: readonly ToolPanel[],
) => Promise<void>;

export interface SessionAgentsDeps extends LaneManagers<Pick<AbstractCliManager, 'stopPanel'>> {
  chats?: Pick<Chats, 'hold'>;
  fleetWorkers?: Pick<OmpSessionManager, 'stopPanel'>;
  /** Ends the live agent of a chat, by the run that its turns hang on. */
  killLiveSession: (chatRunId: string) => Promise<void>;
}

export function createStopSessionAgents(services: SessionAgentsDeps): StopSessionAgents {
  return async (session, panels) => {
    const chats = panels.filter(({ type }) => type === 'claude');
    const stops = chats.map(async (panel) => {
      services.chats?.hold(panel.id);
      await services.fleetWorkers?.stopPanel(panel.id);
      const manager = managerOfLane(services, resolvePanelLane(session, panel));
      if (manager) await manager.stopPanel(panel.id);
      else if (session.chat_run_id) await services.killLiveSession(session.chat_run_id);
    });
    const failed = (await Promise.allSettled(stops)).find((stop) => stop.status === 'rejected');
    if (failed) throw failed.reason;
  };
}
