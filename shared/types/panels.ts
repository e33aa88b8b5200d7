import type { CliSubstrate } from './executionModel';

/** A tab of a session. Every agent chat is of type "claude", whichever agent runs in it. */
export interface ToolPanel {
  id: string;
  sessionId: string;
  type: ToolPanelType;
  title: string;
  state: ToolPanelState;
  metadata: ToolPanelMetadata;
  /** Left out when the panel follows its session. */
  substrate?: CliSubstrate;
}

export type ToolPanelType = 'claude' | 'diff' | 'terminal' | 'logs';

export interface ToolPanelState {
  isActive: boolean;
  hasBeenViewed: boolean;
  /** What the panel's type keeps for itself. */
  customState: Record<string, unknown>;
}

/** Times are ISO-8601 texts. */
export interface ToolPanelMetadata {
  createdAt: string;
  lastActiveAt: string;
  position: number;
  /** A permanent panel cannot be closed. */
  permanent?: boolean;
}

import { isRecord } from '../utils/isRecord';

/** Something that happened in a panel, for the page and for the other panels of its session. */
export interface PanelEvent {
  type: string;
  /** What belongs to no panel, such as a git operation, names itself in the first two. */
  source: { panelId: string; panelType: string; sessionId: string };
  data: unknown;
  timestamp: string;
}

/** Whether a panel's stored custom state names the folder it works in. */
export function hasCwdString(state: unknown): state is { cwd: string } {
  return isRecord(state) && typeof state['cwd'] === 'string' && state['cwd'] !== '';
}
