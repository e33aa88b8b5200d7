/*
 * Builds what OMP needs to start in a terminal: arguments, extra launch arguments and environment.
 * The fixed bounds are in the arguments for all folders, while a folder that is not trusted also
 * loses its language servers and gets a lockdown overlay through the environment. The approval
 * mode passed here decides when OMP asks, and the window title tells the lane that it is asking.
 */
import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import type { Environment } from '../../../utils/spawnMarker';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliAvailability, CliSpawnOptions } from '../cli';
import { TerminalLaneManager } from '../cli/terminalLaneManager';
import type { LaneStart } from '../laneArguments';
import {
  composePiConfigFiles,
  OMP_CONFIG_FILES_ENV,
  readOmpUserSettings,
  writeLockdownOverlay,
} from './configOverlay';
import { detectOmpAvailability, ompNotAvailableMessage } from './ompAvailability';
import { assertOmpRequiredSpawnFlags, DISCOVERY_LOCKDOWN, OMP_APPROVAL_MODES } from './spawnPlan';

/** What OMP asks at its very first start would take the person's first message for an answer. */
const NO_WIZARD: Environment = { OMP_SKIP_SETUP: '1' };

/** Shows people OMP on its own screen, where it asks them itself. */
export class OmpPtyManager extends TerminalLaneManager implements LaneStart<'omp-pty'> {
  protected readonly lane = 'omp-pty';

  /**
   * The prompt goes last, behind `--`, so that a message such as `--help` is not read as an
   * option.
   */
  override buildCommandArgs(options: CliSpawnOptions): string[] {
    const { prompt, isContinue } = options;
    const model = resolveAgentModelAlias('omp', options.model);
    const args = [
      ...['--approval-mode', OMP_APPROVAL_MODES[this.modeOf(options)]],
      ...DISCOVERY_LOCKDOWN,
      ...(model ? ['--model', model] : []),
      ...(isContinue ? ['--continue'] : []),
      ...(prompt.trim() ? ['--', prompt] : []),
    ];
    assertOmpRequiredSpawnFlags(args);
    return args;
  }

  override async getLaunchArguments(options: CliSpawnOptions): Promise<string[]> {
    const instructions = this.instructionsFor(options);
    return [
      ...(isFolderTrusted(options.worktreePath) ? [] : ['--no-lsp']), // a repository names the programs for it
      ...(instructions ? ['--append-system-prompt', instructions] : []),
    ];
  }

  /** OMP asks nobody whether to trust a folder. */
  override async getCliEnvironment({ worktreePath }: CliSpawnOptions): Promise<Environment> {
    // A trusted folder needs no overlay, so the user's settings are not read either.
    if (isFolderTrusted(worktreePath)) return NO_WIZARD;
    const environment = await this.getSystemEnvironment();
    const users = await readOmpUserSettings(await this.getCliExecutablePath(), environment);
    const overlay = writeLockdownOverlay(worktreePath, users, 'terminal');
    // Files that the environment already names go in along with the overlay, as setting the
    // variable alone would drop them.
    const files = composePiConfigFiles(environment[OMP_CONFIG_FILES_ENV], overlay);
    return { ...NO_WIZARD, [OMP_CONFIG_FILES_ENV]: files };
  }

  /**
   * The prefix is enough: `π ! tea` counts as a question, `π tea` does not.
   */
  protected override isQuestion(windowTitle: string): boolean {
    return windowTitle.startsWith('π !');
  }

  testCliAvailability(customPath?: string): Promise<CliAvailability> {
    return detectOmpAvailability(customPath, { logger: this.log });
  }

  override getCliNotAvailableMessage(error: string): string {
    return ompNotAvailableMessage(error);
  }

  getCliToolName(): string {
    return 'OMP';
  }

  getAgentProvider(): 'omp' {
    return 'omp';
  }
}
