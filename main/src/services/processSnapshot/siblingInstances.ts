import { existsSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { databaseIn, listDataFolders, readForeignDatabase } from '../../utils/dataDirectories';
import { errorMessage } from '../../utils/errorMessage';
import { readProcessAges as readProcessAgesFromPs } from '../../utils/processListing';
import { isAlive } from '../../utils/processTree';
import type { SiblingClaims } from '../worktreeRegistry';
import { type InstanceRecord, type InstanceRecords, scanInstanceRecords } from './instanceRecords';

/** What a build uses unless it is told otherwise. Its worktrees are kept also while it does not run. */
export const CANONICAL_DATA_DIR_NAMES: readonly string[] = [
  '.halvoran',
  '.halvoran_dev_dmg',
  '.halvoran_dev',
];

const CACHE_TTL_MS = 2000;
/** `ps` tells ages in whole seconds, and the record is written a moment after the start. */
const START_SKEW_MS = 5000;

export interface SiblingInstancesDeps {
  selfDataDir: string;
  homeDir?: string;
  readInstanceRecords?: (folder: string) => Promise<InstanceRecords>;
  isPidAlive?: (pid: number) => boolean;
  readProcessAges?: ReadProcessAges;
  readWorktreeRefs?: (databasePath: string) => string[];
  now?: () => number;
}

/** Seconds since each process started, as far as known. */
type ReadProcessAges = (
  pids: readonly number[],
) => Promise<ReadonlyMap<number, number>> | ReadonlyMap<number, number>;

export interface SiblingInstances {
  /** The main processes of other instances that run now, with the ids of these instances. */
  liveMainPids(readAges?: ReadProcessAges): Promise<ReadonlyMap<number, string>>;
  /** The worktrees in which other instances keep work. */
  worktreeClaims(): Promise<SiblingClaims>;
}

interface Sibling {
  dataDirectory: string;
  live: InstanceRecord[];
}

/** The instances of the program that have other data directories under the user's home directory. */
export function createSiblingInstances({
  selfDataDir,
  homeDir,
  readInstanceRecords = scanInstanceRecords,
  isPidAlive = isAlive,
  readProcessAges = readProcessAgesFromPs,
  readWorktreeRefs = readWorktreeRefsFromDb,
  now = Date.now,
}: SiblingInstancesDeps): SiblingInstances {
  const readSiblings = async (readAges: ReadProcessAges): Promise<Sibling[]> => {
    const folders = listDataFolders(homeDir).filter((folder) => resolve(folder) !== resolve(selfDataDir));
    const siblings = await Promise.all(
      folders.map(async (dataDirectory) => {
        const { records } = await readInstanceRecords(join(dataDirectory, 'instances'));
        return { dataDirectory, live: records.filter(({ pid }) => isPidAlive(pid)) };
      }),
    );
    const ages = await readAges(siblings.flatMap(({ live }) => live.map(({ pid }) => pid)));
    /** Whether the process is as old as the record, or was given the number of one that has ended. */
    const isSame = ({ pid, startedAt }: InstanceRecord) => {
      const age = ages.get(pid);
      const recordedAt = Date.parse(startedAt);
      if (age === undefined || Number.isNaN(recordedAt)) return true;
      return now() - age * 1000 <= recordedAt + START_SKEW_MS;
    };
    return siblings.map((sibling) => ({ ...sibling, live: sibling.live.filter(isSame) }));
  };

  let known: { siblings: Promise<Sibling[]>; readAt: number } | undefined;
  const siblingsNow = (readAges: ReadProcessAges = readProcessAges) => {
    if (!known || now() - known.readAt >= CACHE_TTL_MS) {
      known = { siblings: readSiblings(readAges), readAt: now() };
    }
    return known.siblings;
  };

  return {
    async liveMainPids(readAges) {
      const siblings = await siblingsNow(readAges);
      return new Map(siblings.flatMap(({ live }) => live.map(({ pid, instanceId }) => [pid, instanceId])));
    },
    async worktreeClaims() {
      const claimedPaths = new Map<string, string>();
      const unreadableDataDirs: string[] = [];
      for (const { dataDirectory, live } of await siblingsNow()) {
        const isClaiming = live.length > 0 || CANONICAL_DATA_DIR_NAMES.includes(basename(dataDirectory));
        const path = databaseIn(dataDirectory);
        if (!isClaiming || !existsSync(path)) continue;
        try {
          for (const worktree of readWorktreeRefs(path)) claimedPaths.set(worktree, dataDirectory);
        } catch {
          unreadableDataDirs.push(dataDirectory);
        }
      }
      return { claimedPaths, unreadableDataDirs };
    },
  };
}

/** Every worktree that the database of another instance names. Throws when it cannot be read. */
export function readWorktreeRefsFromDb(path: string): string[] {
  return readForeignDatabase(path, (db) =>
    ['sessions', 'workflow_runs'].flatMap((table) => worktreesIn(db, table)),
  );
}

function worktreesIn(db: DatabaseLike, table: string): string[] {
  try {
    const question = `SELECT worktree_path AS path FROM ${table} WHERE worktree_path IS NOT NULL AND worktree_path <> ''`;
    return db
      .prepare<[], { path: string }>(question)
      .all()
      .map(({ path }) => path);
  } catch (error) {
    if (/no such table/i.test(errorMessage(error))) return []; // an older instance
    throw error;
  }
}
