/**
 * A private build folder for each lane at work. Lanes share one worktree, and builds that run at the same time in one
 * output folder break each other. A lane without such a folder works as well, only less safely, so nothing here ever
 * stops one.
 */
import { join } from 'node:path';
import { errorMessage } from '../../utils/errorMessage';
import { LANE_SCRATCH_DIR_ENV, MODULE_CACHE_ENV_KEYS } from '../../utils/inheritedLaneEnv';
import type { GitRunner } from './commitIntegrity';

/** In the worktree. */
export const LANE_BUILD_SLOTS_DIR = '.halvoran/build-slots';
export const LANE_BUILD_SLOTS_EXCLUDE_ENTRY = `/${LANE_BUILD_SLOTS_DIR}/`;
export const LANE_BUILD_SLOTS_KILL_SWITCH_ENV = 'HALVORAN_DISABLE_LANE_BUILD_SLOTS';
const MODULE_CACHE_SUBDIR = 'clang-module-cache';
const MAX_NAMED_TRACKED_PATHS = 3;

export type IgnoreVerification = { ok: true } | { ok: false; reason: string };

export interface LaneBuildSlotsDeps {
  /** Keeps the lines out of git's sight; false when it could not. */
  ensureExcluded: (worktreePath: string, lines: string[]) => Promise<boolean>;
  /** Whether git really ignores the folder. */
  verifyIgnored: (worktreePath: string, root: string) => Promise<IgnoreVerification>;
  mkdirp: (directory: string) => Promise<unknown>;
}

export function laneBuildSlotsDisabled(): boolean {
  return process.env[LANE_BUILD_SLOTS_KILL_SWITCH_ENV] === '1';
}

/** Those of one run. */
export class LaneBuildSlots {
  private preparation: Promise<boolean> | undefined;
  private tellUnavailable: ((reason: string) => void) | undefined;
  private hasFailed = false;

  constructor(
    private readonly worktreePath: string,
    private readonly deps: LaneBuildSlotsDeps,
  ) {}

  /** Hears of the first failure; others may follow, and other lanes may have their folders all the same. */
  setUnavailableListener(listener: (reason: string) => void): void {
    this.tellUnavailable = listener;
  }

  /** Whether lanes may build below the root. A failure is tried again the next time. */
  async prepare(): Promise<boolean> {
    this.preparation ??= this.excludeRoot();
    const isReady = await this.preparation;
    if (!isReady) this.preparation = undefined;
    return isReady;
  }

  /** What an agent of the lane finds in its environment; undefined when it has to do without. */
  async resolve(slot: number): Promise<{ env: Record<string, string> } | undefined> {
    if (!(await this.prepare())) return undefined;
    const directory = join(this.worktreePath, LANE_BUILD_SLOTS_DIR, `slot-${slot}`);
    try {
      await this.deps.mkdirp(directory);
    } catch (error) {
      this.fail(`${directory} could not be created: ${errorMessage(error)}`);
      return undefined;
    }
    const moduleCache = join(directory, MODULE_CACHE_SUBDIR);
    const caches = MODULE_CACHE_ENV_KEYS.map((key) => [key, moduleCache]);
    return { env: { [LANE_SCRATCH_DIR_ENV]: directory, ...Object.fromEntries(caches) } };
  }

  private async excludeRoot(): Promise<boolean> {
    const { deps, worktreePath } = this;
    try {
      if (!(await deps.ensureExcluded(worktreePath, [LANE_BUILD_SLOTS_EXCLUDE_ENTRY]))) {
        return this.fail(`${LANE_BUILD_SLOTS_EXCLUDE_ENTRY} could not be added to git's exclude file`);
      }
      const verification = await deps.verifyIgnored(worktreePath, LANE_BUILD_SLOTS_DIR);
      return verification.ok || this.fail(verification.reason);
    } catch (error) {
      return this.fail(errorMessage(error));
    }
  }

  private fail(reason: string): false {
    if (!this.hasFailed) this.tellUnavailable?.(reason);
    this.hasFailed = true;
    return false;
  }
}

/** An exclude entry is not enough: the project may track files there, or take the folder in again. */
export async function verifyLaneBuildSlotsIgnored(
  _worktreePath: string,
  root: string,
  git: GitRunner,
): Promise<IgnoreVerification> {
  // Git calls the folder itself not ignored as long as it does not exist.
  const ignored = await git(['check-ignore', '--quiet', '--no-index', '--', `${root}/slot-0`]);
  if (ignored.exitCode === 1)
    return { ok: false, reason: `the project's ignore rules take ${root} in again` };
  if (ignored.exitCode !== 0)
    return gitFailure(`git could not say whether ${root} is ignored`, ignored.stderr);
  const tracked = await git(['ls-files', '--', root]);
  if (tracked.exitCode !== 0)
    return gitFailure(`git could not list what is tracked below ${root}`, tracked.stderr);
  const paths = tracked.stdout.split('\n').filter(Boolean);
  if (paths.length === 0) return { ok: true };
  const named = paths.slice(0, MAX_NAMED_TRACKED_PATHS).join(', ');
  const more = paths.length - MAX_NAMED_TRACKED_PATHS;
  return {
    ok: false,
    reason: `git tracks files below ${root}: ${named}${more > 0 ? ` and ${more} more` : ''}`,
  };
}

function gitFailure(reason: string, stderr: string): IgnoreVerification {
  const said = stderr.trim();
  return { ok: false, reason: said ? `${reason}: ${said}` : reason };
}
