import type { AgentProvider } from '../agents';

/** A tool call that waits for a person, as its card shows it. */
export interface PendingApproval {
  id: string;
  runId: string;
  workflowName: string;
  toolName: string;
  payloadPreview: string;
  /** ISO 8601, UTC. */
  createdAt: string;
  sessionName: string | null;
  worktreeName: string | null;
  agentProvider: AgentProvider | null;
}

/** A list of approvals shows the beginning of each tool's input; the card shows all of it. */
export const PAYLOAD_PREVIEW_MAX_LEN = 512;

export function truncatePayloadPreview(text: string): string {
  return text.slice(0, PAYLOAD_PREVIEW_MAX_LEN);
}
