/** Reads back, from the environment of live processes, for whom they were started. See utils/spawnMarker.ts. */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { SPAWN_MARKER_INSTANCE_ENV, SPAWN_MARKER_KEY_ENV, SPAWN_MARKER_WORKTREE_ENV } from '../spawnMarker';

export interface SpawnMarker {
  /** The run of the program that started the process, or what started it. */
  instanceId: string;
  worktree: string | null;
  /** Absent for whatever no agent has started. */
  spawnKey?: string;
}

export interface SpawnMarkerReaderOptions {
  platform?: NodeJS.Platform;
  /** Null where the environment cannot be read: the process has ended, or is another user's. */
  readEnviron?: (pid: number) => Promise<string | null>;
  runPs?: (pids: readonly number[], withEnv: boolean) => Promise<string>;
}

/** The answer leaves out processes without a marker, which on Windows are all. Never rejects. */
export type ReadMarkers = (rows: readonly { pid: number }[]) => Promise<Map<number, SpawnMarker>>;

export function createSpawnMarkerReader({
  platform = process.platform,
  readEnviron = readLinuxEnviron,
  runPs = defaultRunPs,
}: SpawnMarkerReaderOptions = {}): ReadMarkers {
  return async (rows) => {
    const pids = [...new Set(rows.map(({ pid }) => pid))];
    const markers = new Map<number, SpawnMarker>();
    const keep = (pid: number, marker: SpawnMarker | null) => marker && markers.set(pid, marker);
    if (pids.length === 0) return markers;
    if (platform === 'linux') {
      await Promise.all(
        pids.map(async (pid) => keep(pid, parseMarkerFromEnviron((await readEnviron(pid)) ?? ''))),
      );
    } else if (platform === 'darwin') {
      const [plain, withEnv] = await Promise.all([runPs(pids, false), runPs(pids, true)]);
      const commands = parsePsPidCommand(plain);
      for (const [pid, text] of parsePsPidCommand(withEnv)) {
        const command = commands.get(pid);
        // What stands in a command line is no marker, so a process that has changed its own has none for now.
        if (command !== undefined && text.startsWith(command)) {
          keep(pid, parseMarkerFromPsEnv(text.slice(command.length)));
        }
      }
    }
    return markers;
  };
}

/** Of entries that each end with a NUL. */
export function parseMarkerFromEnviron(environ: string): SpawnMarker | null {
  const entries = new Map(
    environ.split('\0').map((entry): [string, string] => {
      const end = entry.indexOf('=');
      return [entry.slice(0, end), entry.slice(end + 1)];
    }),
  );
  const instanceId = entries.get(SPAWN_MARKER_INSTANCE_ENV);
  if (!instanceId) return null;
  return withoutAbsent({
    instanceId,
    worktree: entries.get(SPAWN_MARKER_WORKTREE_ENV) || null,
    spawnKey: entries.get(SPAWN_MARKER_KEY_ENV) || undefined,
  });
}

/** Of entries that `ps` parts with blanks, which may stand in their values, too. */
export function parseMarkerFromPsEnv(envText: string): SpawnMarker | null {
  return parseMarkerFromEnviron(envText.trimStart().replace(/ (?=[A-Za-z_]\w*=)/g, '\0'));
}

/** `ps -o pid=,command=`. Arguments and values may hold line breaks. */
export function parsePsPidCommand(stdout: string): Map<number, string> {
  const texts = new Map<number, string>();
  let current: number | undefined;
  for (const line of stdout.split('\n')) {
    const [, pid, text = ''] = /^ *(\d+) (.*)$/.exec(line) ?? [];
    if (pid) {
      current = Number(pid);
      texts.set(current, text);
    } else if (line && current !== undefined) {
      texts.set(current, `${texts.get(current)}\n${line}`);
    }
  }
  return texts;
}

async function readLinuxEnviron(pid: number): Promise<string | null> {
  return readFile(`/proc/${pid}/environ`, 'utf8').catch(() => null);
}

/** Answers what was printed even when `ps` reports a failure: one of the processes may just have ended. */
export function defaultRunPs(pids: readonly number[], withEnv: boolean): Promise<string> {
  const args = [withEnv ? '-wwE' : '-ww', '-o', 'pid=,command=', '-p', pids.join(',')];
  const limits = { maxBuffer: 32 * 1024 * 1024, encoding: 'utf8' } as const;
  return new Promise((resolve) => {
    execFile('ps', args, limits, (_failure, stdout) => resolve(stdout));
  });
}
