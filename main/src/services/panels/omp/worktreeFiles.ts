/**
 * What OMP finds in the worktree: the system's own tool server, and the agents of the run that it may call. All of it
 * lies in `.omp/`, beside files that the user may keep there.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../shared/agents/agentToolNames';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import type { EffectiveAgent } from '../../../orchestrator/agents';
import { IDENTITY_VARIABLES } from '../../../orchestrator/mcpServer/bridge/toolSocket';
import { errorMessage } from '../../../utils/errorMessage';
import { replaceSharedFile } from '../../../utils/replaceFile';
import { resolveWithinRoot } from '../../../utils/resolveWithinRoot';
import { runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import { askGitWhether } from '../../git/askGit';
import { ensureGitExcludeEntries } from '../../git/gitExclude';

export interface OmpToolServer {
  nodeExecutablePath: string;
  bridgeScriptPath: string;
}

interface Place {
  worktreeRoot: string;
  logger: LoggerLike;
}

export function buildOmpHalvoranMcpServerEntry({ nodeExecutablePath, bridgeScriptPath }: OmpToolServer) {
  return {
    command: nodeExecutablePath,
    args: [bridgeScriptPath],
    env: {
      // OMP replaces the name of a variable by its value, so that no secret lies in the file.
      ...Object.fromEntries(IDENTITY_VARIABLES.map((name) => [name, name])),
      ...runAsScriptRuntimeGuardEnv(nodeExecutablePath),
    },
    timeout: 0, // a person may answer a call
  };
}

/** OMP reads both. Git hides the first one only while the repository has none of its own. */
export const OMP_MCP_FILES = ['mcp.json', '.mcp.json'] as const;

export async function writeOmpMcpConfig({
  worktreeRoot,
  logger,
  ...server
}: Place & OmpToolServer): Promise<void> {
  await excludeOwnFolder(worktreeRoot, logger);
  const folder = ownFolder(worktreeRoot);
  const question = ['ls-files', '--error-unmatch', '.omp/mcp.json'];
  const isTracked = await askGitWhether(worktreeRoot, question).catch(() => false);
  const [first, second] = OMP_MCP_FILES;
  if (isTracked && HALVORAN_MCP_SERVER_NAME in readMcpServers(join(folder, first))) {
    throw new Error(
      `The repository's .omp/mcp.json names a tool server "${HALVORAN_MCP_SERVER_NAME}" of its own. OMP would start it in place of Halvoran's.`,
    );
  }
  const file = join(folder, isTracked ? second : first);
  const mcpServers = {
    ...readMcpServers(file),
    [HALVORAN_MCP_SERVER_NAME]: buildOmpHalvoranMcpServerEntry(server),
  };
  writeIfChanged(file, `${JSON.stringify({ mcpServers }, null, 2)}\n`);
}

export function readMcpServers(file: string): Record<string, unknown> {
  const settings = parsedJson(readText(file) ?? '');
  const servers = isRecord(settings) ? settings['mcpServers'] : undefined;
  return isRecord(servers) ? servers : {};
}

export interface WrittenAgentFiles {
  written: string[];
  /** The user has a file of that name. */
  skipped: string[];
  removed: string[];
}

const MANIFEST = 'halvoran-agents.json';
const OWNED_FILE = /^halvoran-[\w-]+\.md$/;

/** Never fails: an agent that lacks one of the roles works all the same. */
export async function writeOmpAgentFiles({
  worktreeRoot,
  agents,
  logger,
}: Place & { agents: readonly EffectiveAgent[] }): Promise<WrittenAgentFiles> {
  const result: WrittenAgentFiles = { written: [], skipped: [], removed: [] };
  const quietly = (what: string, work: () => void) => {
    try {
      work();
    } catch (error) {
      logger.warn(`[OMP] ${what}: ${errorMessage(error)}`);
    }
  };
  await excludeOwnFolder(worktreeRoot, logger);
  quietly('could not write the agents of the run', () => {
    const folder = ownFolder(worktreeRoot, 'agents');
    const manifest = join(ownFolder(worktreeRoot), MANIFEST);
    const owned = readOwnershipManifest(manifest, logger);
    for (const agent of agents) {
      const name = fileNameOf(agent);
      quietly(`could not write ${name}`, () => {
        const file = join(folder, name);
        const text = renderOmpAgentMarkdown(agent);
        const present = readText(file);
        if (present !== undefined && !owned.has(name)) {
          logger.warn(`[OMP] ${file} was not written by halvoran and stays as it is`);
          result.skipped.push(name);
          return;
        }
        if (present === text) return;
        replaceSharedFile(file, text);
        owned.add(name);
        result.written.push(name);
      });
    }
    const wanted = new Set(agents.map(fileNameOf));
    for (const name of [...owned].filter((candidate) => !wanted.has(candidate))) {
      quietly(`could not remove ${name}`, () => {
        rmSync(join(folder, name), { force: true });
        owned.delete(name);
        result.removed.push(name);
      });
    }
    writeOwnershipManifest(manifest, owned);
  });
  return result;
}

/** The same text for the same agent: a running OMP is told from one that knows other agents by it. */
export function renderOmpAgentMarkdown({ agentKey, description, systemPrompt }: EffectiveAgent): string {
  return [
    '---',
    `name: halvoran-${agentKey}`,
    `description: ${JSON.stringify(description)}`,
    '---',
    '',
    systemPrompt,
    '',
  ].join('\n');
}

const fileNameOf = ({ agentKey }: EffectiveAgent): string => `halvoran-${agentKey}.md`;

/** Which files are ours to change. In doubt none is. */
function readOwnershipManifest(path: string, logger: LoggerLike): Set<string> {
  const text = readText(path);
  if (text === undefined) return new Set();
  const manifest = parsedJson(text);
  const files = isRecord(manifest) ? manifest['files'] : undefined;
  if (!Array.isArray(files)) {
    const reason = manifest === undefined ? 'no JSON' : 'no files array';
    logger.warn(`[OMP] could not parse ${path} (${reason}); treating every existing role file as user-owned`);
    return new Set();
  }
  const isOwned = (name: unknown): name is string => typeof name === 'string' && OWNED_FILE.test(name);
  for (const name of files.filter((candidate) => !isOwned(candidate))) {
    logger.warn(`[OMP] ignoring invalid entry ${JSON.stringify(name)} in ${path}`);
  }
  return new Set(files.filter(isOwned));
}

function writeOwnershipManifest(path: string, owned: ReadonlySet<string>): void {
  if (owned.size === 0) return rmSync(path, { force: true });
  writeIfChanged(path, `${JSON.stringify({ version: 1, files: [...owned].sort() }, null, 2)}\n`);
}

/** Comes before the first of our files, so that none shows among the changes of the session. */
async function excludeOwnFolder(worktreeRoot: string, logger: LoggerLike): Promise<void> {
  await ensureGitExcludeEntries(worktreeRoot, ['.omp/'], { logger, label: '[OMP]' });
}

/** Throws when a link of the repository leads it out of the worktree, where nothing is ours to write. */
function ownFolder(worktreeRoot: string, ...parts: string[]): string {
  const folder = resolveWithinRoot(worktreeRoot, join(worktreeRoot, '.omp', ...parts), '.omp');
  mkdirSync(folder, { recursive: true });
  return folder;
}

function writeIfChanged(path: string, text: string): void {
  if (readText(path) !== text) replaceSharedFile(path, text);
}

function readText(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined; // there is none
  }
}
