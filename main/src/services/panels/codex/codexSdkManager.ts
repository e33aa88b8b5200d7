/*
 * Supplies the Codex lane with processes and turns. For a turn, prepare gathers the settings,
 * childFor picks or starts an app-server process that fits them, and createTurn joins the two in a
 * CodexTurn. prepareChat may run earlier and leave a started process in the same children pool,
 * where childFor looks first; fingerprints decide whether it still fits. Requests that belong to
 * no conversation, such as the model catalogue or rate limits, go to CodexProbes instead. An
 * approval router provider has to be set before a process without isolation is added, because
 * ofRun throws otherwise.
 */
import type { ModelCatalog } from '../../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../../shared/types/onboardingDetection';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { resolveRunDeployableAgents } from '../../../orchestrator/agents';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { rerollRunUsage } from '../../../orchestrator/runs/usage/runUsageRollup';
import { errorMessage } from '../../../utils/errorMessage';
import { withLock } from '../../../utils/mutex';
import { shellPathKnown } from '../../../utils/shellPath';
import type { Environment } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import { agentInstructions } from '../agentInstructions';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import type { CliAvailability, CliSpawnOptions } from '../cli/AbstractCliManager';
import { fingerprintOf } from '../cli/optionsFingerprint';
import { type LaneTurn, TurnLaneManager } from '../cli/turnLaneManager';
import type { ChildIdentity } from '../cli/warmChildren';
import { isWarmSdkEnabled } from '../cli/warmSwitch';
import type { LaneStart } from '../laneArguments';
import type { ApprovalRouterProvider, ChatToPrepare, CodexSdkManagerLike, EarlyStarter } from '../laneSeams';
import { CodexRawNotificationSink } from './appServer/rawNotificationSink';
import {
  codexAgentRoleModels,
  defaultCodexAgentRolesDir,
  materializeCodexAgentRoles,
} from './codexAgentRoles';
import { CodexAppServerEntry, type EntryOptions } from './codexAppServerEntry';
import {
  type CodexExecutable,
  prependCodexPathToEnvironment,
  resolveCodexExecutablePath,
} from './codexExecutablePath';
import { CodexProbes } from './codexProbes';
import type { CodexAnswer, CodexQuestion } from './codexQuestion';
import {
  buildCodexAppServerEnvironment,
  buildCodexAppServerThreadConfiguration,
  type CodexSpawn,
} from './codexRunConfig';
import { CodexTurn } from './codexTurn';
import { CodexUsageRowWriter } from './codexUsageRows';

/**
 * Both may be left out: the version then reads 'development', and the path comes from
 * resolveCodexExecutablePath. The resolver is called again for each setup, so a path that changes
 * while the manager lives is picked up by the next spawn.
 */
export interface CodexSdkOptions {
  appVersion?: string;
  resolveExecutable?: () => CodexExecutable;
}

/** Runs Codex through its app-server: for chats, workflow runs and the assistant. */
export class CodexSdkManager
  extends TurnLaneManager<CodexSpawn, CodexAppServerEntry>
  implements LaneStart<'codex-sdk'>, CodexSdkManagerLike, EarlyStarter
{
  protected readonly lane = 'codex-sdk';
  private readonly probes: CodexProbes;
  private readonly resolveExecutable: () => CodexExecutable;
  private readonly clientVersion: string;
  /**
   * Undefined until setApprovalRouterProvider is called. It holds a provider and not the router
   * itself, so the router is looked up when a process is added.
   */
  private approvalRouter: ApprovalRouterProvider | undefined;

  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike | undefined,
    configManager: ConfigManager | undefined,
    db: DatabaseLike,
    { appVersion = 'development', resolveExecutable = resolveCodexExecutablePath }: CodexSdkOptions = {},
  ) {
    const names = { manager: 'CodexSdkManager', process: 'Codex app-server process' };
    super(names, sessionManager, logger, configManager, db);
    this.clientVersion = appVersion;
    this.resolveExecutable = resolveExecutable;
    this.probes = new CodexProbes({
      resolveExecutable,
      // Passed as a function, so the environment is read when a probe asks for it and not while
      // the constructor runs.
      environment: () => this.getSystemEnvironment(),
      clientVersion: appVersion,
      logger: this.log,
    });
  }

  setApprovalRouterProvider(provider: ApprovalRouterProvider): void {
    this.approvalRouter = provider;
  }

  /**
   * Isolation cuts a spawn off from the run: no roles are registered, and the folder counts as
   * untrusted whatever the permission rules say. The tool server is required in both cases, so a
   * failure there ends the preparation.
   */
  protected async prepare(identity: ChildIdentity, options: CliSpawnOptions): Promise<CodexSpawn> {
    const { sessionManager: sessions, configManager: config } = this;
    const { sessionId, runId, worktreePath } = identity;
    return {
      identity,
      options,
      mode: this.modeOf(runId, options.agentPermissionMode),
      instructions: agentInstructions({ sessions, config }, sessionId, options.systemPromptAppend),
      toolServer: await this.requireToolServer(),
      ...(options.isolation ? {} : this.registerRoles(runId)),
      isTrusted: !options.isolation && isFolderTrusted(worktreePath),
    };
  }

  /** None for chats, or where the files cannot be written: the agent then does everything itself. */
  private registerRoles(runId: string): Pick<CodexSpawn, 'roles' | 'roleModels'> {
    // Role files are an extra, so a failure is logged and answered with an empty object. The spawn
    // then lacks both roles and roleModels, just as when the run has no deployable agents.
    try {
      const agents = resolveRunDeployableAgents(this.db, runId, this.log);
      if (agents.length === 0) return {};
      const roles = materializeCodexAgentRoles(agents, defaultCodexAgentRolesDir(), this.log);
      return { roles, roleModels: codexAgentRoleModels(agents, roles) };
    } catch (error) {
      this.log.warn(
        `[CodexSdkManager] native agent-role registration failed for run ${runId}; spawning without roles: ${errorMessage(error)}`,
      );
      return {};
    }
  }

  /**
   * Starts the process of a chat while its person is still typing. The conversation begins, or goes on, only with the
   * message, and so with everything that is chosen by then.
   */
  prepareChat(chat: ChatToPrepare): Promise<void> {
    // The lock is per panel, so two calls for one chat run one after the other. The second finds
    // the process that the first has prepared and starts no other, while other panels need not
    // wait.
    return withLock(`codex-ahead-${chat.panelId}`, () => this.startAhead(chat));
  }

  /**
   * Does nothing for a session without a chat run, or when warm processes are switched off. The
   * cheap checks come first; the shell path has to be known before the environment is put
   * together.
   */
  private async startAhead({ panelId, sessionId, worktreePath }: ChatToPrepare): Promise<void> {
    const runId = this.sessionManager.getDbSession(sessionId)?.chat_run_id;
    if (!runId || !isWarmSdkEnabled()) return;
    const prepared = this.children.preparedFor(panelId);
    if (prepared) return this.children.restPrepared(prepared);
    if (await this.isTaken(panelId)) return;
    // The prompt is empty because nothing has been sent yet. It goes to no one: the turn that
    // takes this process later brings options of its own.
    const options: CliSpawnOptions = { panelId, sessionId, runId, worktreePath, prompt: '' };
    this.assertProviderEnabled(options);
    await shellPathKnown();
    // The spawn key is the panel id, and childFor looks a prepared process up by spawn key. With
    // another key here, the turn would not find the process and would start a second one.
    const spawn = await this.prepare({ panelId, sessionId, runId, worktreePath, spawnKey: panelId }, options);
    const setup = this.setupFor(spawn);
    const systemEnvironment = await this.getSystemEnvironment();
    // Asked again since a turn may have taken the panel during the waits above. From here to
    // restPrepared nothing is awaited, so no turn can slip in between the check and the
    // registration.
    if (await this.isTaken(panelId)) return; // the message was faster
    const child = this.addChild(spawn, setup, systemEnvironment);
    // Registered before start is awaited, so a message that arrives during the start can take this
    // process over instead of adding another.
    this.children.restPrepared(child);
    try {
      await child.start();
    } catch (error) {
      if (this.children.isResting(child)) this.children.endSoon(child); // else its turn tells why
      throw error;
    }
  }

  /**
   * Tries three sources in order: the process prepared for this key, one kept from an earlier
   * turn, then a new one. A prepared process is matched on the setup alone, since it has no
   * conversation yet; a kept one is matched on setup and thread configuration together. So if only
   * a thread setting changes while somebody types, the prepared process still fits, but a kept one
   * with the old setting has another fingerprint.
   */
  protected async childFor(spawn: CodexSpawn): Promise<CodexAppServerEntry> {
    const { spawnKey } = spawn.identity;
    const setup = this.setupFor(spawn);
    const thread = buildCodexAppServerThreadConfiguration(spawn);
    const { combined: fingerprint } = fingerprintOf({ setup, thread });
    const child =
      this.children.takePrepared(spawnKey, fingerprintOf(setup).combined) ??
      (await this.children.take(spawnKey, spawn.options, fingerprint)) ??
      this.addChild(spawn, setup, await this.getSystemEnvironment());
    // addChild and startAhead leave a fingerprint of the setup only. Once a turn has the process,
    // its conversation counts too, so the wider fingerprint replaces it, in the form that the next
    // turn passes to take.
    child.fingerprint = fingerprint;
    return child;
  }

  /** What is fixed as long as the process lives, whatever the conversation is. */
  private setupFor(spawn: CodexSpawn) {
    // Both startAhead and childFor build their setup here, which is what makes their fingerprints
    // comparable. A value added to this object makes prepared processes unfit whenever it changes,
    // so thread settings belong in the thread configuration.
    const environment = buildCodexAppServerEnvironment(spawn);
    return { environment, executable: this.resolveExecutable(), roleModels: spawn.roleModels };
  }

  /**
   * Puts the process into the pool but does not start it: startAhead does that itself, and
   * otherwise the turn does. The system environment comes as a separate argument and so stays out
   * of the fingerprint.
   */
  private addChild(
    spawn: CodexSpawn,
    setup: ReturnType<CodexSdkManager['setupFor']>,
    systemEnvironment: Environment,
  ): CodexAppServerEntry {
    const { identity, options } = spawn;
    const { environment, executable } = setup;
    // The later spread wins, so a variable set for Codex replaces the system's own of the same
    // name. Absent values are dropped afterwards, which the cast to plain strings below relies on.
    const env = withoutAbsent({ ...systemEnvironment, ...environment });
    const child = new CodexAppServerEntry({
      identity,
      fingerprint: fingerprintOf(setup).combined,
      client: {
        command: executable.executablePath,
        cwd: identity.worktreePath,
        env: prependCodexPathToEnvironment(env as Record<string, string>, executable.pathDir),
      },
      clientVersion: this.clientVersion,
      ofRun: options.isolation ? undefined : this.ofRun(spawn),
      // Keeps the identity with which the process was added, so the panel and session named here
      // stay the same for as long as the process lives.
      onBackgroundWork: (isAtWork) => {
        const { panelId, sessionId } = identity;
        this.tell('background-work', { panelId, sessionId, isAtWork });
      },
      onIdleFailure: (entry) => this.children.endSoon(entry),
      logger: this.log,
    });
    this.children.add(child);
    return child;
  }

  /**
   * Ties the process to its run: where notifications and usage rows are stored, and who answers
   * approvals and questions. An isolated process gets none of it. Throwing here happens before the
   * process joins the pool, so nothing is left behind to clean up.
   */
  private ofRun({ identity, roleModels }: CodexSpawn): EntryOptions['ofRun'] {
    if (!this.approvalRouter) throw new Error('Codex has nobody to ask yet');
    const [approvalRouter, questionRouter] = [this.approvalRouter(), this.requireQuestionRouter()];
    return {
      notifications: new CodexRawNotificationSink(this.db, this.log),
      usage: {
        writer: new CodexUsageRowWriter(this.db, this.log),
        roleModels,
        // Rows that come in late would be missing from the totals of the run, so these are added
        // up again.
        onLateRows: () => rerollRunUsage(this.db, identity.runId, this.log),
      },
      people: { approvalRouter, questionRouter, logger: this.log },
    };
  }

  protected createTurn(
    spawn: CodexSpawn,
    child: CodexAppServerEntry,
    onOutput: (data: unknown) => void,
  ): LaneTurn {
    return new CodexTurn(spawn, child, { db: this.db, onOutput, logger: this.log });
  }

  /**
   * Probes are not among the children of this manager, so the base class would not end them. Both
   * are set going at once, and a failure of one does not keep the other from being stopped.
   */
  override async killAllProcesses(): Promise<void> {
    await Promise.all([super.killAllProcesses(), this.probes.stop()]);
  }

  getCodexModelCatalog(): Promise<ModelCatalog> {
    return this.probes.readModelCatalog();
  }

  detectChatGptAccount(): Promise<ToolDetection> {
    return this.probes.detectAccount();
  }

  /** One question outside of every conversation. */
  askAgent(question: CodexQuestion): Promise<CodexAnswer> {
    return this.probes.askAgent(question);
  }

  readRateLimits(): Promise<unknown> {
    return this.probes.readRateLimits();
  }

  getCliToolName(): string {
    return 'Codex SDK';
  }

  getAgentProvider(): 'codex' {
    return 'codex';
  }

  testCliAvailability(): Promise<CliAvailability> {
    return this.probes.testAvailability();
  }

  override async getCliExecutablePath(): Promise<string> {
    return this.resolveExecutable().executablePath;
  }
}
