/*
 * Works out how Codex is started in a terminal: which executable, with which arguments and in
 * which environment. `TerminalLaneManager` is the base that these overrides serve. Mode, model and
 * prompt become plain flags in `buildCommandArgs`, while instructions and trust in the folder
 * become settings for one start in `getLaunchArguments`. The pinned executable is preferred to the
 * one in PATH, and that choice also decides whether the tools beside it are put into the
 * environment.
 */
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isNewerVersion } from '../../../../../shared/utils/versionOrder';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { errorMessage } from '../../../utils/errorMessage';
import { findExecutableInPath } from '../../../utils/shellPath';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import type { ConfigManager } from '../../configManager';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { ClaudeSessionRegistry } from '../claude/agentSettings';
import { type CliAvailability, type CliSpawnOptions, probeCliVersion } from '../cli';
import { TerminalLaneManager } from '../cli/terminalLaneManager';
import type { LaneStart } from '../laneArguments';
import {
  CODEX_EXECUTABLE_VERSION,
  type CodexExecutable,
  prependCodexPathToEnvironment,
  resolveCodexExecutablePath,
} from './codexExecutablePath';
import { CODEX_PERMISSIONS } from './codexRunConfig';
import { prepareCodexHome } from './preparedHomes';
import { tomlBasicString } from './tomlBasicString';

/** Shows people Codex on its own screen. Here any version of it will do. */
export class CodexPtyManager extends TerminalLaneManager implements LaneStart<'codex-pty'> {
  protected readonly lane = 'codex-pty';

  /**
   * The resolver may throw, which `findPinned` takes to mean that there is no pinned executable.
   */
  constructor(
    sessionManager: ClaudeSessionRegistry,
    logger?: LoggerLike,
    configManager?: ConfigManager,
    private readonly resolveExecutable: () => CodexExecutable = resolveCodexExecutablePath,
  ) {
    super(sessionManager, logger, configManager);
  }

  /**
   * The prompt comes last, after `--`, so that one beginning with a dash is not read as an option.
   * If `modeOf` gives `default` and no model is resolved, `Plant tea` yields `--sandbox read-only
   * --ask-for-approval on-request -- Plant tea`. A blank prompt is left out together with its
   * `--`.
   */
  override buildCommandArgs(options: CliSpawnOptions): string[] {
    const { sandbox, approvalPolicy } = CODEX_PERMISSIONS[this.modeOf(options)];
    const model = resolveAgentModelAlias('codex', options.model);
    return [
      ...['--sandbox', sandbox, '--ask-for-approval', approvalPolicy],
      ...(model ? ['--model', model] : []),
      ...(options.prompt.trim() ? ['--', options.prompt] : []),
    ];
  }

  override async getLaunchArguments(options: CliSpawnOptions): Promise<string[]> {
    const { worktreePath } = options;
    const { version = '' } = await this.getCachedAvailability();
    const instructions = this.instructionsFor(options);
    // Each entry is `key=value` with the value in TOML, so free text and paths go through
    // `tomlBasicString`; a quote in them would otherwise end the string. With `-c` before it, each
    // holds for this start alone.
    const settings = [
      'tui.terminal_title=["activity","project-name"]', // it tells when Codex asks something
      ...(instructions ? [`developer_instructions=${tomlBasicString(instructions)}`] : []),
      // Otherwise Codex asks by itself.
      ...(isFolderTrusted(worktreePath)
        ? [`projects={${tomlBasicString(worktreePath)}={trust_level="trusted"}}`]
        : []),
    ];
    return [
      // A server would outlive the terminal, and run the commands of later ones in the environment of this one.
      ...(isNewerVersion(CODEX_EXECUTABLE_VERSION, version) ? [] : ['--no-daemon']),
      ...settings.flatMap((setting) => ['-c', setting]),
    ];
  }

  /**
   * Depends on the `tui.terminal_title` setting in `getLaunchArguments`, whose `activity` part
   * puts these words into the title.
   */
  protected override isQuestion(windowTitle: string): boolean {
    return windowTitle.includes('Action Required');
  }

  /** The version that came with this program, or the user's own. */
  async testCliAvailability(customPath?: string): Promise<CliAvailability> {
    const environment = await this.getSystemEnvironment();
    let failure: CliAvailability = { available: false, error: 'codex executable not found in PATH' };
    // The order is the custom path, the pinned version, then PATH. They are functions, so a later
    // place is searched only when the earlier ones gave nothing that runs. Each failed probe
    // overwrites `failure`, so the error of the last one tried is reported.
    for (const find of [() => customPath, () => this.findPinned()?.executablePath, findOwnCodex]) {
      const path = find();
      if (!path) continue;
      try {
        const { version } = await probeCliVersion(path, environment);
        // Takes the bare number out of the text: `codex-cli 1.2.3` gives `1.2.3`, and text without
        // such a number gives undefined.
        return { available: true, path, version: /\d+\.\d+\.\d+/.exec(version)?.[0] };
      } catch (error) {
        failure = { available: false, path, error: errorMessage(error) };
      }
    }
    return failure;
  }

  private findPinned(): CodexExecutable | undefined {
    try {
      return this.resolveExecutable();
    } catch (error) {
      this.logger?.debug(`[Codex] no pinned Codex executable; using PATH: ${errorMessage(error)}`);
      return undefined;
    }
  }

  /**
   * The stamped environment serves the preparation of the home alone; callers get an empty object
   * in either case.
   */
  override async initializeCliEnvironment(): Promise<Environment> {
    const pinned = this.findPinned();
    const env = stampSpawnMarker(await this.getSystemEnvironment());
    if (pinned) await prepareCodexHome({ command: pinned.executablePath, env });
    return {};
  }

  /** The pinned version brings tools of its own. */
  override async getCliEnvironment(): Promise<Environment> {
    const pinned = this.findPinned();
    // The tools in `pathDir` belong to the pinned version, so a Codex from anywhere else gets no
    // additions.
    if (!pinned || pinned.executablePath !== (await this.getCliExecutablePath())) return {};
    const environment = withoutAbsent(await this.getSystemEnvironment()) as Record<string, string>;
    return prependCodexPathToEnvironment(environment, pinned.pathDir);
  }

  override getCliNotAvailableMessage(error: string): string {
    const advice =
      this.missingInterpreterAdvice(error) ??
      'Install and sign in to Codex with ChatGPT auth, then verify `codex --version` works in your shell.';
    return [`Error: ${error}`, '', 'Codex CLI is not available.', '', advice].join('\n');
  }

  getCliToolName(): string {
    return 'Codex';
  }

  getAgentProvider(): 'codex' {
    return 'codex';
  }
}

/**
 * It may stand below the class because it is read only when `testCliAvailability` runs, after the
 * module has loaded.
 */
const findOwnCodex = () => findExecutableInPath('codex') ?? undefined;
