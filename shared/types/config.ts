/**
 * The settings file, `config.json` in the data directory, with the defaults of everything in it.
 *
 * People edit the file by hand, so any member may hold anything. Ask the getters of `ConfigManager`, which
 * answer the default for what makes no sense and never write it back.
 */
import type { AgentProvider } from '../agents/providers';
import type { AgentRuntime } from '../agents/runtimes';
import type { AssistantContextRetention, AssistantRuntime } from './agentThread';
import type { CliSubstrate, ExecutionModel, FanOutDispatch } from './executionModel';
import type { KeyboardShortcutOverrides } from './keyboardShortcuts';
import type { LegacyPermissionMode, PermissionMode } from './permissionMode';
import type { RunTypeDefaults } from './sessionDefaults';
import type { SprintMaxTasks } from './sprintBatch';
import { DEFAULT_VERIFICATION_TYPE, type VerificationType } from './visualVerification';
import type { QuickSessionWorktreeMode } from './worktreeMode';

/** A member that is optional stands in the file only once somebody has set it. */
export interface AppConfig {
  verbose: boolean;
  /** Put first in the system prompt of every agent. */
  systemPromptAppend?: string;
  defaultPermissionMode: LegacyPermissionMode;
  /** Of the assistant and of old chats. Launches have `defaultLaunchModel`. */
  defaultModel: string;
  notifications: NotificationSettings;
  telemetry: TelemetrySettings;

  defaultLaunchModel?: string;
  defaultAgentRuntime?: AgentRuntime;
  /** Changed entry by entry, through `applyRunTypeDefault`. */
  runTypeDefaults?: RunTypeDefaults;
  defaultAgentPermissionMode?: PermissionMode;
  defaultExecutionModel?: ExecutionModel;
  defaultSubstrate?: CliSubstrate;
  fanOutDispatch?: FanOutDispatch;
  /** Claude then runs only in its terminal. */
  interactivePtyOnly?: boolean;
  quickSessionDefaultSubstrate?: CliSubstrate;
  quickSessionWorktreeMode?: QuickSessionWorktreeMode;
  sessionSummaryEnabled?: boolean;
  codeReviewEvalEnabled?: boolean;
  idleSessionReview?: Partial<IdleSessionReviewConfig>;
  /** A folder of each project. */
  artifactCommitDir?: string;
  sprintMaxTasks?: SprintMaxTasks;

  agentProviderAccess?: Partial<Record<AgentProvider, boolean>>;
  veskMode?: boolean;
  demoMode?: boolean;

  assistantModel?: string;
  assistantRuntime?: AssistantRuntime;
  assistantContextRetention?: AssistantContextRetention;
  /** Projects, by path, that the assistant does not see. */
  assistantExcludedProjectPaths?: string[];
  /** Folders that the assistant may read besides the projects. */
  assistantFolderAccess?: string[];

  agents?: { enabled?: boolean };
  remoteSync?: { enabled?: boolean };
  cloud?: { origin?: string };
  webViewer?: Partial<WebViewerConfig>;
  visualVerify?: Partial<VisualVerifyConfig>;

  /** Folders added to the PATH of every process we start. "~" is the home folder. */
  additionalPaths?: string[];
  claudeExecutablePath?: string;
  theme?: string;
  keyboardShortcuts?: KeyboardShortcutOverrides;
  systemWatchedPorts?: number[];
}

export interface NotificationSettings {
  enabled: boolean;
  playSound: boolean;
  notifyOnStatusChange: boolean;
  notifyOnWaiting: boolean;
  notifyOnComplete: boolean;
}

export const NOTIFICATION_DEFAULTS: NotificationSettings = {
  enabled: true,
  playSound: true,
  notifyOnStatusChange: true,
  notifyOnWaiting: true,
  notifyOnComplete: true,
};

export interface TelemetrySettings {
  errorReportingEnabled: boolean;
  usageMetricsEnabled: boolean;
  /** A random id made once, which says nothing about the person. */
  installId: string;
}

export interface IdleSessionReviewConfig {
  enabled: boolean;
  thresholdMinutes: number;
}

export const IDLE_SESSION_REVIEW_DEFAULTS: IdleSessionReviewConfig = { enabled: true, thresholdMinutes: 5 };

export interface WebViewerConfig {
  /** Off switches everything below off as well. */
  enabled: boolean;
  agentObserve: boolean;
  /** Needs `agentObserve` too. */
  agentDrive: boolean;
  persistLogin: boolean;
}

export const WEB_VIEWER_DEFAULTS: WebViewerConfig = {
  enabled: true,
  agentObserve: false,
  agentDrive: false,
  persistLogin: true,
};

export const WEB_VIEWER_CONFIG_KEYS = [
  'enabled',
  'agentObserve',
  'agentDrive',
  'persistLogin',
] as const satisfies readonly (keyof WebViewerConfig)[];

export function isWebViewerConfigValue(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/** All that a file may hold of the block. */
export const REMOTE_SYNC_CONFIG_KEYS = ['enabled'] as const;

export const MOBILE_DRIVE_ENGINES = ['auto', 'xcode', 'maestro', 'none'] as const;
export type MobileDriveEngine = (typeof MOBILE_DRIVE_ENGINES)[number];

export interface VisualVerifyConfig {
  enabled: boolean;
  defaultType: VerificationType;
  devServerPorts: number[];
  agentSlots: number;
  mobileSimSlots: number;
  /** Empty leaves the choice to the simulator, as does an empty runtime. */
  mobileSimDeviceType: string;
  mobileSimRuntime: string;
  mobileDriveEngine: MobileDriveEngine;
  mobileDeadlineFloorMs: number;
  exploreDeadlineFloorMs: number;
  queuedAgeCeilingMs: number;
  autoBootstrapRunbook: boolean;
  requireProvenRunbook: boolean;
}

const QUARTER_HOUR_MS = 15 * 60_000;

export const VISUAL_VERIFY_DEFAULTS: VisualVerifyConfig = {
  enabled: false,
  defaultType: DEFAULT_VERIFICATION_TYPE,
  devServerPorts: [4610, 4612, 4614, 4616], // the port after each is its browser driver's
  agentSlots: 2,
  mobileSimSlots: 1,
  mobileSimDeviceType: '',
  mobileSimRuntime: '',
  mobileDriveEngine: 'auto',
  mobileDeadlineFloorMs: QUARTER_HOUR_MS,
  exploreDeadlineFloorMs: QUARTER_HOUR_MS,
  queuedAgeCeilingMs: QUARTER_HOUR_MS,
  autoBootstrapRunbook: true,
  requireProvenRunbook: false,
};
