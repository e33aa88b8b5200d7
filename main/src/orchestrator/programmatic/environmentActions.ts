/** What may be done about a worktree that lacks something, without an agent: today, installing its Node packages. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { RunFailure, runGitAsync, runToolCapture } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { findExecutableInPath, shellPathKnown } from '../../utils/shellPath';
import { toolInvocation } from '../../utils/windowsShim';

/**
 * Bound to one worktree. An unknown action, a missing tool or a failed installer comes back from
 * `run` as a result with `ok` false, not as an exception.
 */
export interface EnvironmentActions {
  /** For the supervisor. */
  describe(): Promise<string> | string;
  /** The names of the actions that can run here. */
  available(): string[];
  /** Relative to the worktree, "." for the worktree itself. */
  missingDependencyDirs(): Promise<string[]> | string[];
  run(action: string, signal?: AbortSignal): Promise<EnvironmentResult>;
}

/**
 * After a success, `summary` names each command with its folder and `detail` is empty. After a
 * failure, both are about the one folder that failed.
 */
export interface EnvironmentResult {
  ok: boolean;
  /** One line. */
  summary: string;
  /** The end of what was printed. */
  detail: string;
}

export const INSTALL_DEPENDENCIES = 'install_dependencies';

/**
 * For each folder, not for the whole run: two folders may take up to 30 minutes.
 */
const INSTALL_TIMEOUT_MS = 15 * 60_000;
const DETAIL_CHARS = 4_000;

/** By the lock file that belongs to it. None of them may change that file: it is the user's to commit. */
const INSTALLERS: { lock: string; tool: string; args: (directory: string) => string[] }[] = [
  { lock: 'package-lock.json', tool: 'npm', args: () => ['ci', '--no-audit', '--no-fund'] },
  { lock: 'npm-shrinkwrap.json', tool: 'npm', args: () => ['ci', '--no-audit', '--no-fund'] },
  { lock: 'pnpm-lock.yaml', tool: 'pnpm', args: () => ['install', '--frozen-lockfile'] },
  {
    lock: 'yarn.lock',
    tool: 'yarn',
    // Yarn reads `.yarnrc.yml` from version 2 on, where `--immutable` takes the place of
    // `--frozen-lockfile`.
    args: (directory) => [
      'install',
      existsSync(join(directory, '.yarnrc.yml')) ? '--immutable' : '--frozen-lockfile',
    ],
  },
  { lock: 'bun.lock', tool: 'bun', args: () => ['install', '--frozen-lockfile'] },
  { lock: 'bun.lockb', tool: 'bun', args: () => ['install', '--frozen-lockfile'] },
];

/** For a project that pins nothing. */
const WITHOUT_LOCK = { tool: 'npm', args: () => ['install', '--no-package-lock', '--no-audit', '--no-fund'] };

/**
 * Nothing is remembered between calls. `describe` and `run` look at the worktree anew, so a
 * finished installation shows at once.
 */
export function createEnvironmentActions(worktreePath: string): EnvironmentActions {
  const missing = () => missingDependencyDirs(worktreePath);
  return {
    available: () => [INSTALL_DEPENDENCIES],
    missingDependencyDirs: missing,
    async describe() {
      const places = await missing();
      return places.length === 0
        ? 'The Node packages of this worktree are installed, or it declares none.'
        : `Node packages are declared but not installed in: ${places.join(', ')}`;
    },
    async run(action, signal) {
      if (action !== INSTALL_DEPENDENCIES)
        return { ok: false, summary: `unknown action "${action}"`, detail: '' };
      const places = await missing();
      const targets = places.length > 0 ? places : ['.']; // what is there may still be incomplete
      const done: string[] = [];
      // One after the other, and the first failure ends the run. Folders done before it stay
      // installed, but the result does not name them.
      for (const place of targets) {
        const result = await install(join(worktreePath, place), signal);
        if (!result.ok) return result;
        done.push(`${result.summary} in ${place}`);
      }
      return { ok: true, summary: done.join(', '), detail: '' };
    },
  };
}

async function install(directory: string, signal: AbortSignal | undefined): Promise<EnvironmentResult> {
  // The first match in the list wins, so npm is used where both package-lock.json and yarn.lock
  // exist. Only this folder is searched, because `installRootOf` has already gone up to the one
  // with the lock file.
  const { tool, args } = INSTALLERS.find(({ lock }) => existsSync(join(directory, lock))) ?? WITHOUT_LOCK;
  await shellPathKnown();
  const executable = findExecutableInPath(tool);
  if (!executable) return { ok: false, summary: `${tool} is not installed`, detail: '' };
  const given = args(directory);
  const summary = [tool, ...given].join(' ');
  const { command, args: words, windowsVerbatimArguments } = toolInvocation(executable, given);
  try {
    await runToolCapture(command, directory, words, {
      timeout: INSTALL_TIMEOUT_MS,
      signal,
      windowsVerbatimArguments,
    });
    return { ok: true, summary, detail: '' };
  } catch (error) {
    // Only a `RunFailure` carries output. For other errors, and when nothing was printed, the
    // message has to do.
    const printed = error instanceof RunFailure ? `${error.stdout}\n${error.stderr}`.trim() : '';
    return {
      ok: false,
      summary: `${summary} failed`,
      detail: (printed || errorMessage(error)).slice(-DETAIL_CHARS),
    };
  }
}

/** Where an installer would have to run. */
async function missingDependencyDirs(worktreePath: string): Promise<string[]> {
  // In a Git pathspec `*` also matches slashes, so the second pattern finds manifests at any
  // depth, but the root needs its own. With `-z` paths end in a NUL and are not quoted; the empty
  // piece after the last one is filtered out below.
  const manifests = await runGitAsync(worktreePath, [
    'ls-files',
    '-z',
    '--',
    'package.json',
    '*/package.json',
  ]);
  const directories = manifests
    .split('\0')
    .filter((path) => path && !path.includes('node_modules/'))
    .map((path) => dirname(path));
  const missing = directories
    .filter((directory) => {
      const packages = declaredPackages(join(worktreePath, directory));
      return packages.length > 0 && !isAnyInstalled(worktreePath, directory, packages);
    })
    .map((directory) => installRootOf(worktreePath, directory));
  // Members of a workspace share one root: if both "." and "web" lack packages and the lock file
  // lies at the root, the list is [".", "."] and one entry stays.
  return [...new Set(missing)].sort();
}

/**
 * Names are enough, since versions are not compared. A manifest that is gone or is no JSON object
 * declares nothing, so its folder never counts as missing.
 */
function declaredPackages(directory: string): string[] {
  let text: string;
  try {
    text = readFileSync(join(directory, 'package.json'), 'utf8');
  } catch {
    return []; // deleted, but not yet in a commit
  }
  const manifest = parsedJson(text);
  if (!isRecord(manifest)) return [];
  const lists = [manifest.dependencies, manifest.devDependencies, manifest.optionalDependencies];
  return lists.flatMap((list) => (isRecord(list) ? Object.keys(list) : []));
}

/** The packages of a workspace's members lie at its root. */
function isAnyInstalled(worktreePath: string, directory: string, packages: readonly string[]): boolean {
  // One package found at any level up to the worktree is enough. `.pnp.cjs` counts too, because
  // Yarn's Plug'n'Play works without `node_modules`.
  return ancestorsOf(directory).some((place) => {
    const at = join(worktreePath, place);
    return (
      existsSync(join(at, '.pnp.cjs')) || packages.some((name) => existsSync(join(at, 'node_modules', name)))
    );
  });
}

function installRootOf(worktreePath: string, directory: string): string {
  const hasLock = (place: string) =>
    INSTALLERS.some(({ lock }) => existsSync(join(worktreePath, place, lock)));
  // The nearest lock file wins, beginning with the folder's own. With one at the root only, "web"
  // gives "."; with none at all, "docs" stays "docs".
  return ancestorsOf(directory).find(hasLock) ?? directory;
}

/** From the directory itself up to the worktree, ".". */
function ancestorsOf(directory: string): string[] {
  // "a/b" gives "a/b", "a" and ".". The path must be relative, since only then does `dirname`
  // arrive at "." and end the recursion.
  return directory === '.' ? ['.'] : [directory, ...ancestorsOf(dirname(directory))];
}
