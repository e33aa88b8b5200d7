/** What a new user needs before the first session: a git that runs, and a name to commit under. */
import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';
import type { GitIdentity, GitPrerequisite } from '../../../shared/types/gitPrerequisite';
import type { RequestEnvelope } from '../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import type { GitPrerequisiteOps } from '../orchestrator/rpc/contracts/gitPrerequisiteOps';
import { runToolCapture } from '../utils/commandRunner';
import { errorMessage } from '../utils/errorMessage';
import { clearGitExecutableCache, resolveGitCommand } from '../utils/gitExecutable';
import { clearShellPathCache, shellPathKnown } from '../utils/shellPath';
import { refuse } from './requests';

/**
 * Holds for each call of git and not for a whole probe, which makes up to three.
 */
const TIMEOUT_MS = 15_000;

export interface GitPrerequisiteDeps {
  platform: NodeJS.Platform;
  /** An absolute path, or "git" for the system to look up. */
  resolveGit: () => string;
  /** Answers what git printed. Rejects when it does not end well. */
  runGit: (command: string, args: string[]) => Promise<string>;
  /**
   * Called only when a probe is asked to refresh, so that a git installed while the program runs
   * can be found.
   */
  refreshCaches: () => void;
  logger: LoggerLike;
}

const thisMachine: GitPrerequisiteDeps = {
  platform: process.platform,
  resolveGit: resolveGitCommand,
  // Runs in the home folder because `git config --get` also reads the settings of a repository it
  // stands in. From a project's folder, an identity set for that project alone could pass for the
  // user's own.
  runGit: async (command, args) =>
    (await runToolCapture(command, homedir(), args, { timeout: TIMEOUT_MS })).stdout,
  // Both have to go: a search for git that starts from a remembered shell path could miss a folder
  // added since.
  refreshCaches: () => {
    clearShellPathCache();
    clearGitExecutableCache();
  },
  logger: console,
};

export function createGitPrerequisiteOps(replaced: Partial<GitPrerequisiteDeps> = {}): GitPrerequisiteOps {
  // What is given wins over the defaults, entry by entry. An entry given as undefined would also
  // replace its default.
  const deps = { ...thisMachine, ...replaced };
  const { logger } = deps;
  return {
    async detect({ refresh }) {
      // Read at every call and not once at the start, so the played state can change while the
      // program runs.
      const fake = fakeState();
      if (!fake) return probeGitPrerequisite({ refresh: refresh === true }, deps);
      logger.warn(`[GitPrerequisite] HALVORAN_FAKE_GIT_PREREQ=${fake} — reporting a fake probe`);
      return fakePrerequisite(fake, deps);
    },
    async setIdentity(identity) {
      const fake = fakeState();
      if (!fake) return setGitIdentity(identity, deps);
      // The same check as for a real identity, so that the refusals can be played as well.
      const checked = validateGitIdentity(identity);
      if (!checked.ok) return refuse(checked.error);
      logger.warn('[GitPrerequisite] HALVORAN_FAKE_GIT_PREREQ set — NOT writing git config, reporting ready');
      // Nothing is remembered: the next detect reports the played state again. With 'missing',
      // `found` turns true here while path and version stay null.
      const { binary, ...rest } = fakePrerequisite(fake, deps);
      return {
        success: true,
        data: { ...rest, binary: { ...binary, found: true }, identity: checked.identity, state: 'ready' },
      };
    },
  };
}

async function probeGitPrerequisite(
  { refresh }: { refresh: boolean },
  deps: GitPrerequisiteDeps,
): Promise<GitPrerequisite> {
  // The order matters: the caches are emptied first, then the shell path is waited for, and only
  // then is git looked up. A lookup before that could work with an old or unfinished path.
  if (refresh) deps.refreshCaches();
  await shellPathKnown();
  const platform = knownPlatform(deps.platform);
  const git = deps.resolveGit();
  let version: string | null;
  // Any failure counts as a missing git, be it no such program, a bad exit or a timeout. The cause
  // goes to the log alone.
  try {
    // A git that runs but prints something unexpected still counts as found, with a null version.
    version = parseGitVersion(await deps.runGit(git, ['--version']));
  } catch (error) {
    deps.logger.warn('[GitPrerequisite] git is not runnable:', { error: errorMessage(error) });
    return { platform, ...NO_GIT, state: 'missing' };
  }
  // Null stands for a setting that is absent, blank or could not be read.
  const readSetting = async (key: string) => {
    try {
      return (await deps.runGit(git, ['config', '--get', key])).trim() || null;
    } catch {
      return null; // git exits with 1 for a key that is not set
    }
  };
  // Reading at the same time is possible because it takes no lock on the config, unlike the two
  // writes in setGitIdentity.
  const [name, email] = await Promise.all([readSetting('user.name'), readSetting('user.email')]);
  // A bare "git" is no place to show, so the path is null then. One missing half is enough for
  // 'identity': a name without an address is not ready.
  return {
    platform,
    binary: { found: true, path: isAbsolute(git) ? git : null, version },
    identity: { name, email },
    state: name && email ? 'ready' : 'identity',
  };
}

export function parseGitVersion(output: string): string | null {
  // Takes everything up to the next white space: "git version 2.39.3 (Apple Git-146)" gives
  // "2.39.3".
  return /git version\s+(\S+)/.exec(output)?.[1] ?? null;
}

export type CheckedIdentity = { ok: true; identity: GitIdentity } | { ok: false; error: string };

/**
 * Takes anything, as the input comes from outside. The name is checked before the address, so an
 * input that lacks both hears about the name. What is accepted comes back trimmed, and callers
 * must use that and not their input.
 */
export function validateGitIdentity(input: unknown): CheckedIdentity {
  if (!isRecord(input)) return { ok: false, error: 'Expected { name, email }.' };
  // A value that is no text counts as empty and ends in the same refusal as a field left blank.
  const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const identity = { name: trimmed(input['name']), email: trimmed(input['email']) };
  if (!identity.name) return { ok: false, error: 'Enter the name git should sign commits with.' };
  // Asks for exactly one @ with something on both sides and no white space. "a@b" passes, as a dot
  // is not required, while "a@b@c" does not.
  if (!/^[^\s@]+@[^\s@]+$/.test(identity.email)) return { ok: false, error: 'Enter a valid email address.' };
  return { ok: true, identity };
}

async function setGitIdentity(
  input: unknown,
  deps: GitPrerequisiteDeps,
): Promise<RequestEnvelope<GitPrerequisite>> {
  const checked = validateGitIdentity(input);
  if (!checked.ok) return refuse(checked.error);
  const git = deps.resolveGit();
  try {
    // One after the other: git locks the file for each.
    await deps.runGit(git, ['config', '--global', 'user.name', checked.identity.name]);
    await deps.runGit(git, ['config', '--global', 'user.email', checked.identity.email]);
  } catch (error) {
    deps.logger.error('[GitPrerequisite] git config --global failed:', { error: errorMessage(error) });
    return refuse(`Could not write your git identity: ${errorMessage(error)}`);
  }
  // Answers with what git now reads back and not with what was sent. The caches may stay, as
  // writing the config does not move git.
  return { success: true, data: await probeGitPrerequisite({ refresh: false }, deps) };
}

const NO_GIT: Pick<GitPrerequisite, 'binary' | 'identity'> = {
  binary: { found: false, path: null, version: null },
  identity: { name: null, email: null },
};

function knownPlatform(platform: NodeJS.Platform): GitPrerequisite['platform'] {
  // Every other system is told as linux, for example freebsd.
  return platform === 'darwin' || platform === 'win32' ? platform : 'linux';
}

/** For developers whose own git is in order. */
function fakeState(): 'missing' | 'identity' | undefined {
  // Any other value, or none, gives undefined, and the real git is used.
  return (['missing', 'identity'] as const).find((state) => state === process.env.HALVORAN_FAKE_GIT_PREREQ);
}

function fakePrerequisite(state: 'missing' | 'identity', { platform }: GitPrerequisiteDeps): GitPrerequisite {
  // Only 'missing' lacks the program; 'identity' has a made-up one. The name and address are empty
  // in both.
  const binary = state === 'missing' ? NO_GIT.binary : { found: true, path: '/fake/git', version: '2.45.2' };
  return { platform: knownPlatform(platform), binary, identity: NO_GIT.identity, state };
}
