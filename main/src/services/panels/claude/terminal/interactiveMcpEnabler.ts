import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../../shared/agents/agentToolNames';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { IDENTITY_VARIABLES } from '../../../../orchestrator/mcpServer/bridge/toolSocket';
import { getHalvoranSubdirectory } from '../../../../utils/halvoranDirectory';
import { OWNER_ONLY_FOLDER } from '../../../../utils/ownerOnly';
import { resolveWithinRoot } from '../../../../utils/resolveWithinRoot';
import { findScriptRuntimeExecutable, runAsScriptRuntimeGuardEnv } from '../../../../utils/scriptRuntime';
import { writeOwnFile } from '../../../../utils/writeOwnFile';
import { ensureGitExcludeEntries } from '../../../git/gitExclude';
import { halvoranMcpServer } from '../mcpServers';

const LABEL = '[InteractiveClaudeManager]';
/** This file alone: beside it lies what people keep in their project. */
const EXCLUDED = '/.halvoran/interactive-mcp.json';

/** A terminal whose agent is to have the system's own tools. */
export interface ToolServerPlace {
  worktreePath: string;
  sessionId: string;
  /** The session works in the user's own checkout, where we leave nothing. */
  isInPlace: boolean;
}

/** Gives agents in terminals the system's own tools: they read in a file how to start the tool server. */
export class InteractiveMcpEnabler {
  constructor(private readonly logger: LoggerLike) {}

  configPath({ worktreePath, sessionId, isInPlace }: ToolServerPlace): string {
    if (isInPlace) return getHalvoranSubdirectory('interactive-mcp', `${sessionId}.json`);
    // A link of the repository must not lead us out of the worktree.
    const folder = resolveWithinRoot(worktreePath, join(worktreePath, '.halvoran'), '.halvoran');
    return join(folder, 'interactive-mcp.json');
  }

  /**
   * Answers where the file is. An agent may get no other: it starts whatever it reads there, and a repository can
   * bring a file of this name along.
   */
  async write(place: ToolServerPlace, script: string): Promise<string> {
    if (!place.isInPlace) await this.ensureWorktreeExcludesConfig(place.worktreePath);
    const interpreter = await findScriptRuntimeExecutable();
    // The agent fills these in from its own environment, so that no secret stands in a file.
    const env = {
      ...Object.fromEntries(IDENTITY_VARIABLES.map((name) => [name, `\${${name}}`])),
      ...runAsScriptRuntimeGuardEnv(interpreter),
    };
    const mcpServers = { [HALVORAN_MCP_SERVER_NAME]: halvoranMcpServer({ interpreter, script, env }) };
    const path = this.configPath(place);
    mkdirSync(dirname(path), OWNER_ONLY_FOLDER);
    writeOwnFile(path, JSON.stringify({ mcpServers }, null, 2));
    return path;
  }

  /** A worktree takes its file along. */
  remove(place: ToolServerPlace): void {
    if (place.isInPlace) rmSync(this.configPath(place), { force: true });
  }

  /** Comes before the first of our files, so that none shows among the changes of the worktree. */
  private async ensureWorktreeExcludesConfig(worktreePath: string): Promise<void> {
    const { logger } = this;
    const done = await ensureGitExcludeEntries(worktreePath, [EXCLUDED], { logger, label: LABEL });
    if (done?.added.length) {
      logger.info(`${LABEL} excluded ${EXCLUDED} via worktree-local git exclude in ${worktreePath}`);
    }
  }
}
