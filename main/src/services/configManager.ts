import { EventEmitter } from 'node:events';
import {
  type AgentProvider,
  type AgentProviderAccess,
  type AgentRuntime,
  isAgentRuntime,
  normalizeAgentModelSelection,
  workingProviders,
} from '../../../shared/agents';
import {
  ASSISTANT_CONTEXT_RETENTIONS,
  type AssistantContextRetention,
  type AssistantRuntime,
  DEFAULT_ASSISTANT_CONTEXT_RETENTION,
  resolveAssistantRuntime,
} from '../../../shared/types/agentThread';
import { DEFAULT_ARTIFACT_COMMIT_DIR } from '../../../shared/types/artifacts';
import type {
  AppConfig,
  IdleSessionReviewConfig,
  VisualVerifyConfig,
  WebViewerConfig,
} from '../../../shared/types/config';
import {
  CLI_SUBSTRATES,
  type CliSubstrate,
  DEFAULT_SUBSTRATE,
  EXECUTION_MODELS,
  type ExecutionModel,
  FAN_OUT_DISPATCHES,
  type FanOutDispatch,
  INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT,
} from '../../../shared/types/executionModel';
import type { KeyboardShortcutOverrides } from '../../../shared/types/keyboardShortcuts';
import { PERMISSION_MODES, type PermissionMode } from '../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../shared/types/seams';
import {
  DEFAULT_PERMISSION_MODE,
  DEFAULT_QUICK_SUBSTRATE,
  type LaunchDefaults,
  type RunTypeDefault,
  type RunTypeDefaultChange,
  resolveRunTypeLaunchDefaults,
  runTypeDefault,
} from '../../../shared/types/sessionDefaults';
import type { SprintMaxTasks } from '../../../shared/types/sprintBatch';
import {
  DEFAULT_QUICK_SESSION_WORKTREE_MODE,
  QUICK_SESSION_WORKTREE_MODES,
  type QuickSessionWorktreeMode,
} from '../../../shared/types/worktreeMode';
import { isRecord } from '../../../shared/utils/isRecord';
import { withoutAbsent } from '../../../shared/utils/withoutAbsent';
import { makeLoggerLike } from '../orchestrator/loggerLike';
import { inBackground } from '../utils/background';
import { isDevBuild } from '../utils/buildVariant';
import { clearShellPathCache } from '../utils/shellPath';
import {
  changeRunTypeDefault,
  filledText,
  filledTexts,
  flooredIdleSessionReview,
  flooredSprintMaxTasks,
  flooredVisualVerify,
  flooredWebViewer,
  isSwitchedOn,
  loadSettings,
  oneOf,
  readCloudOrigin,
  SettingsWriter,
  seededSettings,
  settingsPath,
  withInstallId,
} from './settings';

export { readTelemetryConfigSync } from './settings';

/**
 * The user's settings. `getConfig` answers them as they stand in the file; the getters below it answer a
 * usable value whatever stands there. Every getter reads anew, so a change counts from the next call on.
 */
export class ConfigManager extends EventEmitter<{ 'config-updated': [settings: AppConfig] }> {
  private readonly path = settingsPath();
  private readonly writer = new SettingsWriter(this.path, () => this.settings);
  private settings = seededSettings();

  constructor(
    private readonly logger: LoggerLike = makeLoggerLike(),
    /** Whether this process began as the demonstration; the setting may have been changed since. */
    private readonly beganAsDemo?: () => boolean,
  ) {
    super();
    this.setMaxListeners(0);
  }

  /** Comes before the first reader. A usable file stays as it is, except that it gets its installation id. */
  async initialize(): Promise<void> {
    this.settings = await loadSettings(this.path, this.logger);
    if (this.settings.telemetry.installId) return;
    this.settings = withInstallId(this.settings);
    await this.writer.save();
  }

  getConfig(): AppConfig {
    return this.settings;
  }

  /** Replaces whole members; one given as undefined goes. When the file cannot be written, memory stays ahead. */
  async updateConfig(updates: Partial<AppConfig>): Promise<AppConfig> {
    this.settings = withoutAbsent({ ...this.settings, ...updates });
    await this.writer.save();
    if ('additionalPaths' in updates) {
      clearShellPathCache();
      this.logger.info('[ConfigManager] Additional paths updated, cleared PATH cache');
    }
    this.announce();
    return this.settings;
  }

  /** A listener that fails must not make the change look failed. */
  private announce(): void {
    const settings = this.settings;
    for (const listener of this.rawListeners('config-updated')) {
      inBackground('[ConfigManager] a listener of "config-updated"', this.logger, () => listener(settings));
    }
  }

  getRunTypeDefaults(key: string): RunTypeDefault | undefined {
    return runTypeDefault(this.settings.runTypeDefaults, key);
  }

  async applyRunTypeDefault(
    key: string,
    change: RunTypeDefaultChange,
  ): Promise<{ previous?: RunTypeDefault; config: AppConfig }> {
    const previous = this.getRunTypeDefaults(key);
    const runTypeDefaults = changeRunTypeDefault(this.settings.runTypeDefaults, key, change);
    return { previous, config: await this.updateConfig({ runTypeDefaults }) };
  }

  getDefaultLaunchModel(key: string): string {
    return this.launchDefaults(key).model;
  }

  getDefaultLaunchAgentRuntime(key: string): AgentRuntime | undefined {
    return this.launchDefaults(key).agentRuntime;
  }

  private launchDefaults(key: string): LaunchDefaults {
    return resolveRunTypeLaunchDefaults(key, this.settings.runTypeDefaults, {
      model: this.settings.defaultLaunchModel,
      agentRuntime: this.getDefaultAgentRuntime(),
    });
  }

  getDefaultAgentRuntime(): AgentRuntime | undefined {
    const { defaultAgentRuntime } = this.settings;
    return isAgentRuntime(defaultAgentRuntime) ? defaultAgentRuntime : undefined;
  }

  getDefaultAgentPermissionMode(): PermissionMode {
    return oneOf(PERMISSION_MODES, this.settings.defaultAgentPermissionMode, DEFAULT_PERMISSION_MODE);
  }

  getDefaultExecutionModel(): ExecutionModel {
    return oneOf(EXECUTION_MODELS, this.settings.defaultExecutionModel, 'programmatic');
  }

  getFanOutDispatch(): FanOutDispatch {
    return oneOf(FAN_OUT_DISPATCHES, this.settings.fanOutDispatch, INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT);
  }

  getDefaultSubstrate(): CliSubstrate {
    return oneOf(CLI_SUBSTRATES, this.settings.defaultSubstrate, DEFAULT_SUBSTRATE);
  }

  getQuickSessionDefaultSubstrate(): CliSubstrate {
    return oneOf(CLI_SUBSTRATES, this.settings.quickSessionDefaultSubstrate, DEFAULT_QUICK_SUBSTRATE);
  }

  getQuickSessionWorktreeMode(): QuickSessionWorktreeMode {
    const stored = this.settings.quickSessionWorktreeMode;
    return oneOf(QUICK_SESSION_WORKTREE_MODES, stored, DEFAULT_QUICK_SESSION_WORKTREE_MODE);
  }

  isInteractivePtyOnly(): boolean {
    return this.settings.interactivePtyOnly === true;
  }

  /** The substrate that outranks every choice. */
  getForcedSubstrate(): CliSubstrate | null {
    if (this.isDemoMode()) return 'sdk';
    return this.isInteractivePtyOnly() ? 'interactive' : null;
  }

  getSprintMaxTasks(): SprintMaxTasks {
    return flooredSprintMaxTasks(this.settings.sprintMaxTasks);
  }

  /** Every provider, and at least one of them on. */
  getAgentProviderAccess(): AgentProviderAccess {
    return workingProviders({ ...this.settings, veskMode: this.isVeskMode() });
  }

  isAgentProviderEnabled(provider: AgentProvider): boolean {
    return this.getAgentProviderAccess()[provider];
  }

  isVeskMode(): boolean {
    return this.settings.veskMode === true;
  }

  isDemoMode(): boolean {
    return this.beganAsDemo?.() ?? this.settings.demoMode === true;
  }

  getSystemPromptAppend(): string | undefined {
    const { systemPromptAppend } = this.settings;
    return filledText(systemPromptAppend) && systemPromptAppend;
  }

  /** The older default, which no launch reads. */
  getDefaultModel(): string {
    return filledText(this.settings.defaultModel) ?? seededSettings().defaultModel;
  }

  getAdditionalPaths(): string[] {
    return filledTexts(this.settings.additionalPaths);
  }

  getAssistantRuntime(): AssistantRuntime {
    const { assistantRuntime, defaultAgentRuntime } = this.settings;
    const isProviderEnabled = (provider: AgentProvider) => this.isAgentProviderEnabled(provider);
    return resolveAssistantRuntime({ assistantRuntime, defaultAgentRuntime, isProviderEnabled });
  }

  /** Null leaves the choice to the runtime itself. */
  getAssistantModelFor(runtime: AssistantRuntime): string | null {
    const model = filledText(this.settings.assistantModel);
    if (runtime === 'claude-sdk') return model ?? this.getDefaultModel();
    return normalizeAgentModelSelection('codex', model) ?? null;
  }

  getAssistantContextRetention(): AssistantContextRetention {
    const stored = this.settings.assistantContextRetention;
    return oneOf(ASSISTANT_CONTEXT_RETENTIONS, stored, DEFAULT_ASSISTANT_CONTEXT_RETENTION);
  }

  getAssistantExcludedProjectPaths(): string[] {
    return filledTexts(this.settings.assistantExcludedProjectPaths);
  }

  getAssistantFolderAccess(): string[] {
    return filledTexts(this.settings.assistantFolderAccess);
  }

  isSessionSummaryEnabled(): boolean {
    return this.settings.sessionSummaryEnabled !== false;
  }

  isCodeReviewEvalEnabled(): boolean {
    return this.settings.codeReviewEvalEnabled !== false;
  }

  getIdleSessionReviewConfig(): IdleSessionReviewConfig {
    return flooredIdleSessionReview(this.settings.idleSessionReview);
  }

  getArtifactCommitDir(): string {
    return filledText(this.settings.artifactCommitDir) ?? DEFAULT_ARTIFACT_COMMIT_DIR;
  }

  getWebViewerConfig(): WebViewerConfig {
    return flooredWebViewer(this.settings.webViewer);
  }

  getVisualVerifyEnabled(): boolean {
    return this.getVisualVerifyConfig().enabled;
  }

  getVisualVerifyConfig(): VisualVerifyConfig {
    return flooredVisualVerify(this.settings.visualVerify);
  }

  /** Still unchecked, binding by binding: `resolveShortcut` passes over those that cannot be read. */
  getKeyboardShortcuts(): KeyboardShortcutOverrides {
    const { keyboardShortcuts } = this.settings;
    return isRecord(keyboardShortcuts) ? keyboardShortcuts : {};
  }

  /** Agents & Environments and remote sync are for development builds, whatever the file says. */
  isAgentsAvailable(): boolean {
    return isDevBuild();
  }

  isAgentsEnabled(): boolean {
    return this.isAgentsAvailable() && isSwitchedOn(this.settings.agents);
  }

  isRemoteSyncAvailable(): boolean {
    return isDevBuild();
  }

  isRemoteSyncEnabled(): boolean {
    return this.isRemoteSyncAvailable() && isSwitchedOn(this.settings.remoteSync);
  }

  getCloudOrigin(): string {
    const { cloud } = this.settings;
    return readCloudOrigin(isRecord(cloud) ? cloud.origin : undefined, this.isAgentsAvailable(), this.logger);
  }
}
