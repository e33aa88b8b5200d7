/**
 * What the Claude lane asks of parts of the program that only the composition knows. Without one of them the lane
 * does without it.
 */
import type { EventRouter, PersistedEvent } from '../../../../../shared/streamParser';
import { panelManager } from '../../panelManager';
import { loadUnguardedSdkQuery, type SdkQuery } from './sdkQuery';

export interface WorkflowTracker {
  attachToRouter(
    router: EventRouter<PersistedEvent>,
    run: { runId: string; sessionId: string; worktreePath: string },
  ): void;
  detachRun(runId: string): void;
}

export interface ClaudeCollaborators {
  loadQuery: () => Promise<SdkQuery>;
  findPanel: (panelId: string) => { sessionId: string } | null | undefined;
  /** The run on which the turns of a session's chat hang, ready for the next one. */
  resolveChatRun: (sessionId: string) => string | undefined;
  /** Whether another runtime still needs the agents and commands that were written into this folder. */
  isWorktreeInUse: (worktreePath: string) => boolean;
  workflowTracker: () => WorkflowTracker | null;
  /** The script that agents start to reach the system's own tools. */
  toolServerScript: () => string | undefined;
  /** Where the scripts are that an agent in a terminal starts as its hooks; they ship with the program. */
  hookScriptFolder: () => string | undefined;
  /** An agent that leads a workflow run works without the system's own tools. The message is for people. */
  reportMissingTools: (message: string) => void;
  /** What the agent of a design session is told beside everything else. */
  designBriefing: () => string | undefined;
  /** The same for the agent that talks an idea through with the person who had it. */
  ideaBriefing: () => string | undefined;
}

export const noCollaborators: ClaudeCollaborators = {
  loadQuery: loadUnguardedSdkQuery,
  findPanel: (panelId) => panelManager.getPanel(panelId),
  resolveChatRun: () => undefined,
  isWorktreeInUse: () => false,
  workflowTracker: () => null,
  toolServerScript: () => undefined,
  hookScriptFolder: () => undefined,
  reportMissingTools: () => {},
  designBriefing: () => undefined,
  ideaBriefing: () => undefined,
};
