/*
 * Builds the hook and the permission callback through which an agent's tool calls are judged, and
 * picks the mode the agent starts with. The entry points funnel into one private method that
 * resolves the owning session once and returns a policy function. That function reads mode and
 * rules afresh at each call, so a running process follows later changes. For a real run, the mode
 * can also be pushed into the live agent.
 */
import type { CanUseTool, HookCallback, Options } from '@anthropic-ai/claude-agent-sdk';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import type { PermissionRuleSet } from '../../../orchestrator/permissionRules';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import { errorMessage } from '../../../utils/errorMessage';
import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import type { AgentSettings } from './agentSettings';
import { OpenAsks } from './openAsks';
import type { SdkRun } from './sdkRun';
import {
  type GateOptions,
  HOOK_TIMEOUT_SECONDS,
  makeAutoModePreToolUseHook,
  makeCanUseTool,
  makeIsolationPreToolUseHook,
  makePreToolUseHook,
} from './toolPermissions';

const NO_RULES: PermissionRuleSet = { allow: [], deny: [], ask: [] };

/** Puts every agent's tool calls under the permissions of the session that hosts it. */
export class AgentGates {
  constructor(
    private readonly settings: AgentSettings,
    private readonly logger?: LoggerLike,
  ) {}

  optionsFor(run: SdkRun, spawn: CliSpawnOptions): Pick<Options, 'hooks' | 'canUseTool'> {
    const watchedBy = (hook: HookCallback): Options['hooks'] => ({
      PreToolUse: [{ hooks: [hook], timeout: HOOK_TIMEOUT_SECONDS }],
    });
    // Isolation returns before a gate exists, so neither the session's mode nor its rules are
    // consulted and no `canUseTool` is passed.
    if (spawn.isolation) return { hooks: watchedBy(makeIsolationPreToolUseHook()) };
    const { runId, spawnKey, worktreePath } = run.identity;
    // Rules come through a function because `run.rules` may be replaced while the process lives.
    // The hook and the callback share this one gate, and with it the run's open asks.
    const gate: GateOptions = {
      ...this.gate(runId, () => run.rules, run.asks, spawnKey, spawn.permissionMode, worktreePath),
      adoptMode: (mode) => this.adoptMode(run, mode),
    };
    return { hooks: watchedBy(makeAutoModePreToolUseHook(gate)), canUseTool: makeCanUseTool(gate) };
  }

  /** The mode by which the agent itself is to judge. */
  modeForSpawn({ agentPermissionMode }: CliSpawnOptions, runId: string): PermissionMode {
    const owner = this.settings.resolveOwnerSessionId(runId);
    if (this.settings.isUngated(owner)) return 'default';
    // The spawn's own mode counts only without an owner: with an owning session and
    // `agentPermissionMode` "plan", the session's live mode still wins.
    return owner === null && agentPermissionMode
      ? agentPermissionMode
      : this.settings.readLiveSessionMode(owner);
  }

  /**
   * No run stands behind this gate: the rules stay as given, and `gateId` doubles as the source.
   */
  makePreToolUseHook(gateId: string, rules = NO_RULES): HookCallback {
    return makePreToolUseHook(this.gate(gateId, () => rules));
  }

  makeAutoModePreToolUseHook(gateId: string, rules = NO_RULES): HookCallback {
    return makeAutoModePreToolUseHook(this.gate(gateId, () => rules));
  }

  makeCanUseTool(gateId: string, rules = NO_RULES): CanUseTool {
    return makeCanUseTool(this.gate(gateId, () => rules));
  }

  /** For the requests of one agent process, by the name under which it asks. */
  openAsks(runId: string, source: string): OpenAsks {
    // Both routers get the source beside the run id, so that clearing is limited to one asker
    // within the run.
    return new OpenAsks(() => {
      ApprovalRouter.getInstance().clearPendingForSource(runId, source);
      QuestionRouter.getInstance().clearPendingForSource(runId, source);
    });
  }

  private gate(
    gateId: string,
    rules: () => PermissionRuleSet,
    asks = this.openAsks(gateId, gateId),
    source = gateId,
    legacyMode?: string,
    worktreePath?: string,
  ): GateOptions {
    const { settings, logger } = this;
    const owner = settings.resolveOwnerSessionId(gateId);
    // Without an owner there is no session to ask, so only the legacy mode "ignore" makes the gate
    // ungated.
    const policy: GateOptions['policy'] = () => ({
      mode: settings.readLiveSessionMode(owner),
      isUngated: owner === null ? legacyMode === 'ignore' : settings.isUngated(owner),
      rules: rules(),
      worktreePath,
    });
    return { gateId, source, policy, asks, logger };
  }

  /** Lets the agent itself judge by the session's mode, which may have changed since its process began. */
  private async adoptMode(run: SdkRun, mode: PermissionMode): Promise<void> {
    if (run.agentMode === mode) return;
    try {
      await run.query?.setPermissionMode?.(mode);
      // Set after the await, so a refused mode leaves the old value and the next call tries again.
      run.agentMode = mode;
    } catch (error) {
      // It goes on by its old mode, which asks at least as often.
      this.logger?.warn(`[ClaudeCodeManager] the agent refuses the mode "${mode}": ${errorMessage(error)}`);
    }
  }
}
