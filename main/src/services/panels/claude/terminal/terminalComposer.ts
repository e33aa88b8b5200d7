/*
 * Prepares what a terminal agent starts with and clears it away afterwards. Files come first,
 * because writing them leaves the path of the tool configuration on the run, and the argument list
 * reads it from there. The environment depends on neither. The socket path is read afresh at each
 * call, so an agent that starts before it is set gets no tool configuration and no socket.
 */
import type { DatabaseLike, LoggerLike } from '../../../../../../shared/types/seams';
import { buildExclusiveEnabledPluginsMap } from '../../../../orchestrator/integrations/claudePlugins';
import { orchTokenEnv } from '../../../../orchestrator/orchTokenRegistry';
import { PANEL_ID_ENV } from '../../../../orchestrator/shellHooks/environment';
import { errorMessage } from '../../../../utils/errorMessage';
import type { Environment } from '../../../../utils/spawnMarker';
import { messageFor } from '../../cli/earlierTalk';
import type { AgentSettings, ClaudeSessionRegistry } from '../agentSettings';
import type { ClaudeCollaborators } from '../claudeCollaborators';
import {
  InteractiveSettingsWriter,
  resolveBrowserEnv,
  resolveInlineGatingHooks,
} from '../interactiveSettingsWriter';
import { interactiveArguments } from './interactiveArguments';
import { InteractiveMcpEnabler, type ToolServerPlace } from './interactiveMcpEnabler';
import { composePromptBody } from './interactivePrompt';
import type { InteractiveRun, TerminalSpawnOptions } from './interactiveRun';

export interface TerminalComposerDeps {
  db: DatabaseLike;
  sessions: ClaudeSessionRegistry;
  settings: AgentSettings;
  collaborators: Pick<ClaudeCollaborators, 'toolServerScript' | 'hookScriptFolder'>;
  installedPluginIds: () => string[];
  logger: LoggerLike;
}

/** Puts together what an agent in a terminal is started with: files, arguments and environment. */
export class TerminalComposer {
  /** Where agents reach the program; until it is known they have none of its tools. */
  orchSocketPath: string | null = null;
  private readonly settingsWriter: InteractiveSettingsWriter;
  private readonly mcpEnabler: InteractiveMcpEnabler;

  constructor(private readonly deps: TerminalComposerDeps) {
    this.settingsWriter = new InteractiveSettingsWriter(deps.logger);
    this.mcpEnabler = new InteractiveMcpEnabler(deps.logger);
  }

  /** A file that cannot be written keeps no agent from starting. */
  async writeFiles(run: InteractiveRun): Promise<void> {
    const { collaborators, logger } = this.deps;
    try {
      // Generated settings from an earlier start go first. This run's hooks travel on the command
      // line instead, see commandArgs.
      this.settingsWriter.remove(run.worktreePath);
      const script = collaborators.toolServerScript();
      // Without a script or a socket nothing is written and no path is set on the run, so no
      // configuration file is named in the arguments, even if one lies in the worktree.
      if (script && this.orchSocketPath) {
        run.mcpConfigPath = await this.mcpEnabler.write(this.placeOf(run), script);
      }
    } catch (error) {
      // A failure in one step skips the steps after it, and the agent then starts with whatever
      // the run already holds.
      logger.warn(`[InteractiveClaudeManager] files for panel ${run.panelId}: ${errorMessage(error)}`);
    }
  }

  /**
   * The settings go with each run, but the tool configuration belongs to the session. Removing it
   * while another panel of the session still runs would take that panel's file away.
   */
  removeFiles(run: InteractiveRun, isLastOfSession: boolean): void {
    try {
      this.settingsWriter.remove(run.worktreePath);
      if (isLastOfSession) this.mcpEnabler.remove(this.placeOf(run));
    } catch (error) {
      this.deps.logger.warn(
        `[InteractiveClaudeManager] remove generated settings failed for panel ${run.panelId}: ${errorMessage(error)}`,
      );
    }
  }

  /**
   * Call it after writeFiles, or mcpConfigPath is not yet on the run.
   */
  async commandArgs(options: TerminalSpawnOptions, run: InteractiveRun): Promise<string[]> {
    const { db, settings, collaborators, installedPluginIds } = this.deps;
    const { permissionMode, agentPermissionMode, reasoningEffort, prompt } = options;
    const { sessionId, runId, conversation, dispatch, mcpConfigPath } = run;
    const host = settings.hostSessionOf(sessionId, runId);
    const plugins = settings.resolveSessionEnabledPlugins(host);
    const isUngated = permissionMode === 'ignore';
    // Only null or undefined falls through to systemPromptAppend; an empty briefing counts as
    // given.
    const briefing = options.sessionBriefing ?? options.systemPromptAppend;
    // An empty or absent prompt is passed on as it is, so an idle terminal gets no workflow text
    // either. The names of the user's own tool servers are handed over only when the run is
    // ungated.
    return interactiveArguments({
      conversation,
      hooks: await resolveInlineGatingHooks(
        agentPermissionMode,
        permissionMode,
        collaborators.hookScriptFolder(),
      ),
      agentPermissionMode,
      isUngated,
      model: settings.concreteModel(options.model),
      reasoningEffort,
      isUltracode: options.effort === 'ultracode',
      fastMode: options.fastMode === true,
      theme: settings.terminalTheme(),
      enabledPlugins: buildExclusiveEnabledPluginsMap(plugins, installedPluginIds()),
      disabledMcps: settings.resolveSessionDisabledMcps(host),
      userMcps: isUngated ? Object.keys(settings.userMcpServers(host)) : [],
      disallowedTools: options.disallowedTools ?? [],
      mcpConfigPath,
      systemPromptAppend: settings.systemPromptAppend(sessionId, briefing),
      prompt:
        prompt &&
        composePromptBody(db, runId, messageFor(db, run, { prompt }, conversation.isResumed), dispatch),
    });
  }

  /** The scripts that the agent starts speak for its run, and inherit this from it. */
  async environment({ runId, panelId }: InteractiveRun): Promise<Environment> {
    // Later entries win over earlier ones of the same name, so the browser variables come last on
    // equal terms with none. The token travels here because command lines can be read by other
    // processes.
    return {
      HALVORAN_RUN_ID: runId,
      HALVORAN_ORCH_SOCKET: this.orchSocketPath ?? undefined,
      ...orchTokenEnv(runId),
      [PANEL_ID_ENV]: panelId,
      CLAUDE_CODE_DISABLE_TERMINAL_TITLE: undefined, // by it one sees that the agent listens
      ...(await resolveBrowserEnv(this.deps.collaborators.hookScriptFolder())),
    };
  }

  /**
   * Writing and removing both go through here, so they agree on the place as long as the session's
   * row does. A session without a row counts as not in place.
   */
  private placeOf({ worktreePath, sessionId }: InteractiveRun): ToolServerPlace {
    const isInPlace = Boolean(this.deps.sessions.getDbSession(sessionId)?.in_place);
    return { worktreePath, sessionId, isInPlace };
  }
}
