/*
 * Prepares and starts one pi process for each turn. What a turn needs is first gathered into a
 * PiSpawn; from that comes a PiProcess, and a PiTurn joins the two and starts the process when it
 * is run. The list of children is the shared state: it shows which earlier processes must end
 * before a new one begins, and whether a folder is still in use.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { errorMessage } from '../../../utils/errorMessage';
import type { ConfigManager } from '../../configManager';
import { agentInstructions } from '../agentInstructions';
import { installAgentOverlay } from '../claude/agentOverlayWriter';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { ensureBundleExcluded } from '../claude/workflowBundleInstall';
import type { CliAvailability, CliSpawnOptions, CliSpawnOutcome } from '../cli/AbstractCliManager';
import { type LaneTurn, TurnLaneManager } from '../cli/turnLaneManager';
import type { ChildIdentity } from '../cli/warmChildren';
import type { LaneStart } from '../laneArguments';
import { resolvePiGatePath } from '../omp/gate/ompGatePath';
import { PiProcess, type PiSpawn, piSessionId } from './piRun';
import { PiTurn } from './piTurn';
import { detectPiAvailability, piNotAvailableMessage } from './piVersion';

/**
 * Stand in for the search for pi and for the path of the gate; without them the real ones are
 * used.
 */
export interface PiSdkOptions {
  detect?: () => Promise<CliAvailability>;
  resolveGatePath?: () => string;
}

/** Runs the user's own `pi`, for chats and workflow runs. Each turn is a process of its own. */
export class PiSdkManager extends TurnLaneManager<PiSpawn, PiProcess> implements LaneStart<'pi-sdk'> {
  protected readonly lane = 'pi-sdk';

  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    db: DatabaseLike,
    private readonly options: PiSdkOptions = {},
  ) {
    super({ manager: 'PiSdkManager', process: '[PI] a turn' }, sessionManager, logger, configManager, db);
  }

  /**
   * The flag comes after the spread, so it holds whatever the caller passed.
   */
  override spawnCliProcess(options: CliSpawnOptions): Promise<CliSpawnOutcome | void> {
    return super.spawnCliProcess({ ...options, endsWithTurn: true });
  }

  /**
   * Collects everything before a process exists, so a failure here leaves none behind. Only the
   * installing of roles may fail without failing the turn.
   */
  protected async prepare(identity: ChildIdentity, options: CliSpawnOptions): Promise<PiSpawn> {
    const { sessionManager: sessions, configManager: config } = this;
    const { sessionId, runId, worktreePath } = identity;
    // None of the three needs another's result, so they run side by side; the first to reject
    // makes the whole preparation reject.
    const [executablePath, environment, toolServer] = await Promise.all([
      this.getCliExecutablePath(),
      this.getSystemEnvironment(),
      this.requireToolServer(),
    ]);
    if (runId === identity.panelId) await this.installRoles(runId, worktreePath); // a workflow's, not a chat's
    // The conversation name is made here once and carried in the PiSpawn. For a step it has a
    // random part, so a second call of piSessionId would name another conversation.
    return {
      ...{ identity, options, executablePath, environment, toolServer },
      conversationId: piSessionId(identity, options),
      mode: this.modeOf(runId, options.agentPermissionMode),
      instructions: agentInstructions({ sessions, config }, sessionId, options.systemPromptAppend),
      isTrusted: isFolderTrusted(worktreePath),
      gatePath: (this.options.resolveGatePath ?? resolvePiGatePath)(),
    };
  }

  /** pi sends no agents off. It reads what they would do and does it itself. */
  private async installRoles(runId: string, worktreePath: string): Promise<void> {
    // A failure is logged and the turn goes on without the roles. The exclusion is awaited first,
    // so when it fails no overlay is installed.
    try {
      await ensureBundleExcluded(worktreePath, [], this.log);
      installAgentOverlay(this.db, runId, worktreePath, this.log);
    } catch (error) {
      this.log.warn(`[PI] role overlay install failed for runId=${runId}: ${errorMessage(error)}`);
    }
  }

  /** Or the end of another agent in the folder would take the roles away. */
  usesWorktree(worktreePath: string): boolean {
    // Goes by the listed children, whichever panel or run they belong to.
    return this.children.list().some(({ identity }) => identity.worktreePath === worktreePath);
  }

  protected async childFor(spawn: PiSpawn): Promise<PiProcess> {
    // One that was stopped may still write the conversation.
    const earlier = this.children.of(spawn.identity.spawnKey);
    // The new process will carry the same spawnKey, and PiProcess.end clears strays by that key.
    // All earlier ones must therefore be through with ending before the new one starts, or it
    // could be taken for a stray.
    await Promise.all(earlier.map((child) => this.children.end(child)));
    const agent = new PiProcess(spawn);
    // The process is listed before it runs; until PiTurn.run starts it, it has no pid.
    this.children.add(agent);
    return agent;
  }

  protected createTurn(spawn: PiSpawn, agent: PiProcess, onOutput: (data: unknown) => void): LaneTurn {
    return new PiTurn(spawn, agent, { db: this.db, onOutput, logger: this.log });
  }

  testCliAvailability(customPath?: string): Promise<CliAvailability> {
    // The custom path matters only to the default search; a detect function that was passed in
    // gets no arguments.
    const { detect = () => detectPiAvailability(customPath, this.log) } = this.options;
    return detect();
  }

  override getCliNotAvailableMessage(error: string): string {
    return piNotAvailableMessage(error);
  }

  getCliToolName(): string {
    return 'Pi';
  }

  getAgentProvider(): 'pi' {
    return 'pi';
  }
}
