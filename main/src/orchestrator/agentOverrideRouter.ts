/*
 * Applies changes to a project's agents one at a time and announces them to listeners. A change
 * waits in its project's queue, is written by `writeAgentChange` inside a transaction, and is then
 * emitted on two channels. A refusal throws out of the transaction, so it rejects the caller's
 * promise and emits nothing. Reads go straight to the table and do not wait for queued changes.
 */
import { EventEmitter } from 'node:events';
import type { DatabaseLike } from '../../../shared/types/seams';
import { SerialQueues } from '../utils/serialQueues';
import { type AgentChange, workflowsBinding, writeAgentChange } from './agents/agentChanges';
import { AgentOverrideError } from './agents/agentDraft';
import {
  type AgentOverrideRow,
  selectAgentOverride,
  selectAgentOverrides,
} from './agents/agentOverrideTable';
import { emitGuarded } from './rpc/events';

export { type AgentChange, AgentOverrideError, type AgentOverrideRow };

export interface AgentChangedEvent {
  projectId: number;
  agentKey: string;
}

/** Each committed change once on its project's channel and once on the one of all projects. */
export const agentOverrideChangeEvents = new EventEmitter().setMaxListeners(0);
export const AGENT_OVERRIDE_ALL_CHANNEL = 'agent-override-all';

export function agentOverrideProjectChannel(projectId: number): string {
  return `agent-override-project-${projectId}`;
}

/** The one writer of a project's own agents and of its versions of the built-in ones. */
export class AgentOverrideRouter {
  private static instance: AgentOverrideRouter | undefined;
  /**
   * Keyed by project id, so order is kept within a project.
   */
  private readonly queues = new SerialQueues<number>();

  private constructor(private readonly db: DatabaseLike) {}

  /**
   * A second call replaces the instance; whoever still holds the earlier one keeps its database
   * and queues.
   */
  static initialize(db: DatabaseLike): AgentOverrideRouter {
    AgentOverrideRouter.instance = new AgentOverrideRouter(db);
    return AgentOverrideRouter.instance;
  }

  static getInstance(): AgentOverrideRouter {
    if (AgentOverrideRouter.instance) return AgentOverrideRouter.instance;
    throw new Error('AgentOverrideRouter has not been initialized.');
  }

  /** Refuses with an `AgentOverrideError`. The changes of a project run one after the other. */
  applyChange(projectId: number, change: AgentChange): Promise<{ agentKey: string }> {
    return this.queues.of(projectId).add(() => {
      // `transaction` gives back a function, which the last parentheses run. The write has to be
      // complete before the events below, so that a listener who reads the agent finds the new
      // state.
      const agentKey = this.db.transaction(() => writeAgentChange(this.db, projectId, change))();
      const event: AgentChangedEvent = { projectId, agentKey };
      emitGuarded(agentOverrideChangeEvents, agentOverrideProjectChannel(projectId), event);
      emitGuarded(agentOverrideChangeEvents, AGENT_OVERRIDE_ALL_CHANNEL, event);
      return { agentKey };
    });
  }

  listByProject(projectId: number): AgentOverrideRow[] {
    return selectAgentOverrides(this.db, projectId);
  }

  getByKey(projectId: number, agentKey: string): AgentOverrideRow | null {
    return selectAgentOverride(this.db, projectId, agentKey);
  }

  /**
   * Uses the same search by which `deleteCustom` refuses, so a non-empty answer means that
   * deleting this custom agent would fail.
   */
  workflowsReferencing(projectId: number, agentKey: string): string[] {
    return workflowsBinding(this.db, projectId, agentKey);
  }
}
