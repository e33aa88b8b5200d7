import type { LoggerLike } from '../../../shared/types/seams';
import type { ConfigManager } from './configManager';
import type { AgentLane } from './panelLanes';
import type { ClaudeSessionRegistry } from './panels/claude/agentSettings';
import type { ClaudeCollaborators } from './panels/claude/claudeCollaborators';
import type { AbstractCliManager } from './panels/cli/AbstractCliManager';

/** Every way of running an agent, and the lane it serves. */
export const LANE_OF_TOOL = {
  claude: 'claude-sdk',
  'claude-interactive': 'claude-interactive',
  'codex-sdk': 'codex-sdk',
  'codex-pty': 'codex-pty',
  'omp-sdk': 'omp-sdk',
  'omp-pty': 'omp-pty',
  'pi-pty': 'pi-pty',
  'pi-sdk': 'pi-sdk',
} as const satisfies Record<string, AgentLane>;

export type RuntimeToolId = keyof typeof LANE_OF_TOOL;

/** What single tools need beyond the common. */
export interface AdditionalOptions {
  db?: unknown;
  appVersion?: string;
  claude?: Partial<ClaudeCollaborators>;
}

export interface CliTool {
  id: RuntimeToolId;
  name: string;
  managerFactory: (
    sessionManager: ClaudeSessionRegistry,
    logger: LoggerLike,
    configManager: ConfigManager,
    additionalOptions?: AdditionalOptions,
  ) => AbstractCliManager;
}

/** The agent tools that this program can run. */
export class CliToolRegistry {
  private readonly tools = new Map<RuntimeToolId, CliTool>();

  registerTool(tool: CliTool): void {
    this.tools.set(tool.id, tool);
  }

  getTool(id: RuntimeToolId): CliTool | undefined {
    return this.tools.get(id);
  }

  /** In the order in which they were registered. */
  listToolIds(): RuntimeToolId[] {
    return [...this.tools.keys()];
  }
}
