/**
 * What the agent of each lane is started with: one row for each. Its manager takes these settings as plain
 * arguments after the panel, its session, the folder and the prompt, in the order of the row.
 */
import type { AgentLane } from '../panelLanes';

export interface LaneSettings {
  /** The session's older mode, "approve" or "ignore". */
  permissionMode?: string;
  model?: string;
  fastMode?: boolean;
  reasoningEffort?: string;
  /** Of the whole session. */
  effort?: string;
  /** The run that the chat's turns hang on. */
  runId?: string;
  /** The conversation to go on with, by the agent's own id of it. */
  resumeSessionId?: string;
  /** The person wants the agent although they have switched its provider off. */
  userAcknowledgedProviderDisabled?: boolean;
  /** Added to the system prompt. */
  sessionBriefing?: string;
}

export type LaunchPhase = 'start' | 'continue';
type LaneRow = Record<LaunchPhase, readonly (keyof LaneSettings)[]>;

const PLAIN = {
  start: ['permissionMode', 'model', 'runId'],
  continue: ['permissionMode', 'model', 'runId'],
} as const satisfies LaneRow;

/** A structured turn that goes on reads its permissions from the session. */
const STRUCTURED = {
  start: ['permissionMode', 'model', 'fastMode', 'reasoningEffort'],
  continue: ['model', 'fastMode', 'reasoningEffort'],
} as const satisfies LaneRow;

const LANE_ARGUMENTS = {
  'claude-sdk': STRUCTURED,
  'claude-interactive': {
    start: [
      'permissionMode',
      'model',
      'effort',
      'fastMode',
      'resumeSessionId',
      'reasoningEffort',
      'userAcknowledgedProviderDisabled',
      'sessionBriefing',
    ],
    continue: ['permissionMode', 'model'],
  },
  'codex-sdk': STRUCTURED,
  'codex-pty': { ...PLAIN, start: ['permissionMode', 'model', 'runId', 'reasoningEffort'] },
  'omp-sdk': PLAIN,
  'omp-pty': PLAIN,
  'pi-sdk': PLAIN,
  'pi-pty': PLAIN,
} as const satisfies Record<AgentLane, LaneRow>;

type InOrder<Names extends readonly (keyof LaneSettings)[]> = {
  -readonly [Place in keyof Names]?: LaneSettings[Names[Place]];
};

/** A manager declares its lane with it, so that a row and the method it serves cannot drift apart. */
export interface LaneStart<Lane extends AgentLane> {
  startPanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    ...settings: InOrder<(typeof LANE_ARGUMENTS)[Lane]['start']>
  ): Promise<void>;
  continuePanel(
    panelId: string,
    sessionId: string,
    worktreePath: string,
    prompt: string,
    conversationHistory: unknown[],
    ...settings: InOrder<(typeof LANE_ARGUMENTS)[Lane]['continue']>
  ): Promise<void>;
}

export type LaneArgument = LaneSettings[keyof LaneSettings];

export function laneArguments(lane: AgentLane, phase: LaunchPhase, settings: LaneSettings): LaneArgument[] {
  return LANE_ARGUMENTS[lane][phase].map((name) => settings[name]);
}

/** The other way round, for a manager that was given them. */
export function laneSettings(
  lane: AgentLane,
  phase: LaunchPhase,
  given: readonly LaneArgument[],
): LaneSettings {
  return Object.fromEntries(LANE_ARGUMENTS[lane][phase].map((name, place) => [name, given[place]]));
}
