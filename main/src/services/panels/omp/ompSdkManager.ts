/*
 * Runs chat turns through OMP processes that can outlive a turn. `prepare` collects what a process
 * depends on, `childFor` turns that into a plan and finds a resting process for it or sets up a
 * new session, and `createTurn` binds one turn to that session. The worktree files are written
 * later, when the session starts. What OMP says between turns bypasses the turn and goes straight
 * to the panel as output.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentStreamEventToClaudeStreamEvent } from '../../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { type EffectiveAgent, resolveRunDeployableAgents } from '../../../orchestrator/agents';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { errorMessage } from '../../../utils/errorMessage';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import type { Environment } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import { agentInstructions } from '../agentInstructions';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { ownerSessionOf } from '../claude/sessionPermissions';
import type { CliAvailability, CliSpawnOptions } from '../cli/AbstractCliManager';
import { type LaneTurn, TurnLaneManager } from '../cli/turnLaneManager';
import type { ChildIdentity } from '../cli/warmChildren';
import type { LaneStart } from '../laneArguments';
import type { OmpSdkManagerLike } from '../laneSeams';
import {
  ensureHandlerTimeoutOverlay,
  OMP_HANDLER_TIMEOUT_MS,
  ompFolder,
  readOmpUserSettings,
  writeLockdownOverlay,
} from './configOverlay';
import { resolveOmpGateExtensionPath } from './gate/ompGatePath';
import { detectOmpAvailability, ompNotAvailableMessage } from './ompAvailability';
import { getSharedOmpModelCatalogProbe } from './ompModelCatalog';
import { OmpSession } from './ompSession';
import { OmpTurn } from './ompTurn';
import { supportsConfigurableHandlerTimeout } from './ompVersion';
import { type OmpEvent, OmpTurnProjector } from './rpc';
import { buildOmpSpawnPlan, fileSegment, type OmpExecutable, type OmpSpawn } from './spawnPlan';
import { writeOmpAgentFiles, writeOmpMcpConfig } from './worktreeFiles';

/**
 * Replaceable parts. Left out, they fall back to the real detection, the real gate path and the
 * session's own wait of 15 seconds.
 */
export interface OmpSdkOptions {
  detect?: () => Promise<CliAvailability>;
  resolveGateExtensionPath?: () => string;
  sentinelWaitMs?: number;
}

/** Runs the user's own `omp`, for chats and workflow runs. */
export class OmpSdkManager
  extends TurnLaneManager<OmpSpawn, OmpSession>
  implements LaneStart<'omp-sdk'>, OmpSdkManagerLike
{
  protected readonly lane = 'omp-sdk';

  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    db: DatabaseLike,
    private readonly options: OmpSdkOptions = {},
  ) {
    super(
      { manager: 'OmpSdkManager', process: 'OMP RPC session' },
      sessionManager,
      logger,
      configManager,
      db,
    );
  }

  /**
   * Starts no agent, but does write the overlay files. A missing executable or tool server rejects
   * here, before a session exists.
   */
  protected async prepare(identity: ChildIdentity, options: CliSpawnOptions): Promise<OmpSpawn> {
    const { sessionManager: sessions, configManager: config } = this;
    const { panelId, sessionId, runId, worktreePath } = identity;
    const [executable, environment, toolServer] = await Promise.all([
      this.detectExecutable(),
      this.getSystemEnvironment(),
      this.requireToolServer(),
    ]);
    // A run may belong to another session than the panel's, and the owner decides whether the work
    // is in place. Without an owner the panel's session counts, and an unknown session is taken as
    // not in place.
    const session = sessions.getDbSession(ownerSessionOf(this.db, runId) ?? sessionId);
    const isInPlace = Boolean(session?.in_place);
    const isTrusted = isFolderTrusted(worktreePath);
    // Roles are left empty for an in-place session, since `writeWorktreeFiles` would not write
    // them anyway. The session folder is named after the panel, so a later process of the same
    // panel finds the earlier conversation there.
    return {
      ...{ identity, options, executable, environment, toolServer, isInPlace, isTrusted },
      mode: this.modeOf(runId, options.agentPermissionMode),
      instructions: agentInstructions({ sessions, config }, sessionId, options.systemPromptAppend),
      roles: isInPlace ? [] : this.resolveDeployableAgents(runId),
      gatePath: (this.options.resolveGateExtensionPath ?? resolveOmpGateExtensionPath)(),
      sessionDir: join(locateHalvoranDirectory(), 'omp-sessions', fileSegment(panelId)),
      overlays: await this.writeOverlays(worktreePath, isTrusted, executable, environment),
    };
  }

  private async writeOverlays(
    worktreePath: string,
    isTrusted: boolean,
    { path, version }: OmpExecutable,
    environment: Environment,
  ): Promise<OmpSpawn['overlays']> {
    // An old version gets a note in the log and no more: the overlay is requested below all the
    // same.
    if (!supportsConfigurableHandlerTimeout(version)) {
      this.log.info(
        `[OmpSdkManager] omp ${version} predates configurable extension-handler timeouts; OMP approvals for this session must be answered within ~25s or the gate hangs up and asks the model to retry`,
      );
    }
    const files = [ensureHandlerTimeoutOverlay(ompFolder(), OMP_HANDLER_TIMEOUT_MS, this.log)];
    // The lockdown comes after the timeout overlay in the list. The user's settings are read just
    // for this case, which takes the path of the executable.
    if (!isTrusted) {
      files.push(writeLockdownOverlay(worktreePath, await readOmpUserSettings(path, environment)));
    }
    // Entries without a path are dropped, so a timeout overlay that could not be provided does not
    // stop the start. The text is read back from disk and travels with the path.
    return files.flatMap((file) => (file ? { path: file, text: readFileSync(file, 'utf8') } : []));
  }

  /**
   * Failing to resolve roles costs the run its roles, not its start: the error is logged and the
   * list is empty.
   */
  private resolveDeployableAgents(runId: string): EffectiveAgent[] {
    try {
      return resolveRunDeployableAgents(this.db, runId, this.log);
    } catch (error) {
      this.log.warn(
        `[OmpSdkManager] could not resolve the roles for run ${runId}; no halvoran roles are registered for this OMP session: ${errorMessage(error)}`,
      );
      return [];
    }
  }

  protected async childFor(spawn: OmpSpawn, options: CliSpawnOptions): Promise<OmpSession> {
    const { identity, executable, isInPlace } = spawn;
    const plan = buildOmpSpawnPlan(spawn);
    // A resting process is asked for by key and by the fingerprint of the new plan. If there is
    // one, nothing below runs, and its worktree files stay as they were written when it started.
    const resting = await this.children.take(identity.spawnKey, options, plan.fingerprint);
    if (resting) return resting;
    const { panelId, sessionId } = identity;
    const session = new OmpSession({
      identity,
      plan,
      executablePath: executable.path,
      resumeFile: options.resumeSessionId,
      // Handed over as a function because `OmpSession.start` calls it just before the process is
      // launched, so OMP finds the files in place.
      prepareWorktree: () => this.writeWorktreeFiles(spawn),
      hasToolServer: !isInPlace,
      getQuestionRouter: () => this.requireQuestionRouter(),
      // The session calls this while it has no turn; with a turn, the events go there.
      // `onIdleFailure` follows the same rule when the process exits.
      onUnaskedEvent: (event) => this.showUnasked(identity, event),
      onSurfacedError: (message) => this.emitError(panelId, sessionId, message),
      onIdleFailure: (failed) => this.children.endSoon(failed),
      sentinelWaitMs: this.options.sentinelWaitMs,
      logger: this.log,
    });
    // Added before it has been started, so the pool already knows a session whose start is still
    // under way.
    this.children.add(session);
    return session;
  }

  private async writeWorktreeFiles({ identity, isInPlace, toolServer, roles }: OmpSpawn): Promise<void> {
    const { worktreePath: worktreeRoot, sessionId } = identity;
    // `hasToolServer` is false in the same case. Otherwise the session would wait up to ten
    // seconds for tools that nobody has configured.
    if (isInPlace) {
      this.log.info(
        `[OmpSdkManager] in-place session ${sessionId}: skipping .omp/, so neither the halvoran MCP tools nor the run's halvoran roles are available to this OMP session`,
      );
      return;
    }
    const { bridgeScriptPath, nodeExecutablePath } = toolServer;
    await writeOmpMcpConfig({ worktreeRoot, bridgeScriptPath, nodeExecutablePath, logger: this.log });
    await writeOmpAgentFiles({ worktreeRoot, agents: roles, logger: this.log });
  }

  protected createTurn(spawn: OmpSpawn, session: OmpSession, onOutput: (data: unknown) => void): LaneTurn {
    return new OmpTurn(spawn, session, { db: this.db, onOutput, logger: this.log });
  }

  /** OMP goes on by itself when something that it had left in the background has ended. */
  private showUnasked({ panelId, sessionId }: ChildIdentity, event: OmpEvent): void {
    // The projector is new for each event, so nothing carries over from one to the next. Of what
    // it yields, messages alone reach the panel.
    for (const projected of new OmpTurnProjector({ model: 'default' }).project(event)) {
      if (projected.type !== 'agent_message') continue;
      const data = agentStreamEventToClaudeStreamEvent(projected);
      this.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() });
    }
  }

  /**
   * Needs both a positive answer and a path, and throws otherwise. A missing version becomes
   * `unknown`, so the check for the handler timeout still gets a string.
   */
  private async detectExecutable(): Promise<OmpExecutable> {
    const { available, path, version, error = '' } = await this.getCachedAvailability();
    if (!available || !path) throw new Error(`OMP CLI not available: ${ompNotAvailableMessage(error)}`);
    return { path, version: version ?? 'unknown' };
  }

  /**
   * The model catalog may have an OMP process of its own under way, which is not among the
   * children and has to be stopped separately.
   */
  override async killAllProcesses(): Promise<void> {
    await Promise.all([super.killAllProcesses(), getSharedOmpModelCatalogProbe().shutdown()]);
  }

  /**
   * With `detect` set in the options, `customPath` has no effect.
   */
  testCliAvailability(customPath?: string): Promise<CliAvailability> {
    const { detect = () => detectOmpAvailability(customPath, { logger: this.log }) } = this.options;
    return detect();
  }

  override getCliNotAvailableMessage(error: string): string {
    return ompNotAvailableMessage(error);
  }

  override async getCliExecutablePath(): Promise<string> {
    return (await this.detectExecutable()).path;
  }

  getCliToolName(): string {
    return 'OMP';
  }

  getAgentProvider(): 'omp' {
    return 'omp';
  }
}
