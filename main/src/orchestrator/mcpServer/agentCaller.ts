/**
 * "flow": an agent of a workflow run. "chat": one that talks with the user in a session. "design": a chat that
 * works on the design of an idea; it may do all that a chat may. "assistant": the app-wide one.
 */
export type AgentCallerKind = 'flow' | 'chat' | 'design' | 'assistant';

/** The agent behind a tool call, as its run says. Nothing in the call itself changes who that is. */
export type AgentCaller = RunCaller | AssistantCaller;

export interface RunCaller {
  kind: Exclude<AgentCallerKind, 'assistant'>;
  runId: string;
  /** Tells the agent from others of its run, where it says so itself. */
  spawnKey?: string;
  /** We walk the steps of the run ourselves, and the agent does the work of one. */
  programmatic: boolean;
  projectId: number;
  sessionId: string | null;
  worktreePath: string | null;
  workflowName: string;
  /** "agent:" and the role, as histories and the inbox name the agent. */
  actor: string;
  /** The most characters that an answer may have as JSON before the agent's own tool cuts it. */
  maxAnswer: number;
}

/** Belongs to no run, no project and no session. `runId` names its conversation. */
export interface AssistantCaller {
  kind: 'assistant';
  runId: string;
  spawnKey?: string;
  programmatic: false;
  projectId: null;
  sessionId: null;
  worktreePath: null;
  workflowName: null;
  actor: string;
  maxAnswer: number;
}
