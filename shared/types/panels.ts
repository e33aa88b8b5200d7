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

/** The custom state of a terminal, as it was when it was last saved. */
export interface TerminalPanelState {
  isInitialized: boolean;
  cwd: string;
  /** Such as "zsh". */
  shellType: string;
  dimensions: { cols: number; rows: number };
  /** The end of what was printed, escape sequences included. */
  scrollbackBuffer: string;
  /** Oldest first. */
  commandHistory: string[];
  lastActivityTime: string;
  lastActiveCommand: string;
}

/** The custom state of the panel that shows what a project's script prints. */
export interface LogsPanelState {
  isRunning: boolean;
  processId?: number;
  command?: string;
  startTime?: string;
  endTime?: string;
  /** Absent for a script that was ended from outside. */
  exitCode?: number;
  /** The newest pieces, oldest first. A piece may hold several lines, or a part of one. */
  outputBuffer: string[];
  errorCount: number;
  warningCount: number;
  lastActivityTime?: string;
}

/** A tab that somebody opens. It becomes its session's active one. */
export interface CreatePanelRequest {
  sessionId: string;
  type: ToolPanelType;
  title?: string;
  /** What the panel's type keeps for itself. */
  initialState?: Record<string, unknown>;
  metadata?: Partial<ToolPanelMetadata>;
  substrate?: CliSubstrate;
}

export interface PanelChanges {
  title?: string;
  /** Replaces the state whole, except for `isActive`, which is the session's to say. */
  state?: ToolPanelState;
  metadata?: ToolPanelMetadata;
  /** Null makes the panel follow its session again. */
  substrate?: CliSubstrate | null;
}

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
