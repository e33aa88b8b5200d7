import { isFolderTrusted } from '../../../orchestrator/permissionRules';
import { resolveAgentModelAlias } from '../agentModelContext';
import type { CliAvailability, CliSpawnOptions } from '../cli';
import { TerminalLaneManager } from '../cli/terminalLaneManager';
import type { LaneStart } from '../laneArguments';
import { assertPiRequiredSpawnFlags, PI_REQUIRED_SPAWN_FLAGS } from './piRun';
import { detectPiAvailability, piNotAvailableMessage } from './piVersion';

/** Shows people pi on its own screen. It asks nobody, so whoever uses it there watches what it does. */
export class PiPtyManager extends TerminalLaneManager implements LaneStart<'pi-pty'> {
  protected readonly lane = 'pi-pty';

  override buildCommandArgs({ model: selection, isContinue, prompt }: CliSpawnOptions): string[] {
    const model = resolveAgentModelAlias('pi', selection);
    // pi would take these for options and for files, and knows no "--".
    const text = /^[-@]/.test(prompt) ? ` ${prompt}` : prompt;
    const args = [
      ...PI_REQUIRED_SPAWN_FLAGS,
      ...(model ? ['--model', model] : []),
      ...(isContinue ? ['--continue'] : []),
      ...(text.trim() ? [text] : []),
    ];
    assertPiRequiredSpawnFlags(args);
    return args;
  }

  /** Without an answer pi asks whether to trust the folder, and takes a message for a "yes" that holds for good. */
  override async getLaunchArguments(options: CliSpawnOptions): Promise<string[]> {
    const instructions = this.instructionsFor(options);
    return [
      isFolderTrusted(options.worktreePath) ? '--approve' : '--no-approve',
      ...(instructions ? ['--append-system-prompt', instructions] : []),
    ];
  }

  testCliAvailability(customPath?: string): Promise<CliAvailability> {
    return detectPiAvailability(customPath, this.log);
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
