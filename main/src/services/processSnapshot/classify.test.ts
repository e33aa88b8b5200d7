/*
 * Runs classify over small made-up process tables and compares its verdicts, then checks the sweep
 * list and the path matching that rest on the same rules. Most tests share one set of instances:
 * this one, a living and a dead one with records, and a sibling known by its main process. Short
 * descriptions become full rows, pass through classify beside the main processes, and come back as
 * one line of text each.
 */
import { expect, test } from 'vitest';
import { STARTED_BY_PERSON } from '../../utils/spawnMarker';
import { buildLiveInstanceSet, classify, type MarkedRow, mentionsPath, selectSweepSet } from './classify';

const SELF = 'self';
const MAIN = 1000;
const SIBLING_MAIN = 3000;
const WORKTREE = '/repo/worktrees/a';
const chat = { kind: 'cli', panelId: 'panel', sessionId: 'session' } as const;

const record = (instanceId: string, pid: number) => ({ instanceId, pid, startedAt: '' });
/**
 * The record of SELF is left out whatever its pid. MAIN is also claimed by an impostor, but our
 * own entry comes last in the map, so 1000 stays SELF.
 */
const live = buildLiveInstanceSet(
  SELF,
  MAIN,
  [record(SELF, 1), record('live', 11), record('dead', 12)],
  (pid) => pid === 11,
  new Map([
    [SIBLING_MAIN, 'sibling'],
    [MAIN, 'impostor'],
  ]),
);

interface Process extends Partial<Omit<MarkedRow, 'marker'>> {
  pid: number;
  /** The instance that the marker names. */
  by?: string;
  /**
   * The worktree in the marker, WORKTREE unless given. Without a "by" there is no marker, and this
   * has no effect.
   */
  in?: string;
  /** Whom it works for, by the marker. */
  for?: string;
}

function row({ by, in: worktree = WORKTREE, for: spawnKey, ...process }: Process): MarkedRow {
  // What a test gives is spread last and wins over the defaults. A ppid of 1 ends the search for
  // ancestors at once.
  return {
    ...{ ppid: 1, command: 'node', processType: 'unknown', worktreePath: null, owner: null },
    ...{ pcpu: 0, pmem: 0, etimeSeconds: 1 },
    marker: by ? { instanceId: by, worktree, ...(spawnKey && { spawnKey }) } : null,
    ...process,
  };
}

/** Each process as "pid bucket", with whose it is. */
function verdicts(...processes: Process[]): string[] {
  // The main processes must be in the table for classify to recognise them. Their three verdicts
  // are cut off below, which relies on classify keeping the order of its rows.
  const programs = [
    { pid: MAIN, ppid: 500 },
    { pid: SIBLING_MAIN, ppid: 2 },
    { pid: 2, command: '/usr/lib/systemd/systemd --user' },
  ];
  const rows = [...programs, ...processes].map(row);
  const classified = classify(rows, live, { knownWorktreePaths: new Set(['/repo', WORKTREE]) });
  return classified.slice(programs.length).map((one) => {
    const detail = {
      owned: () => `by ${one.process.owner?.kind} in ${one.process.worktreePath}`,
      suspected: () => (one.bucket === 'suspected' && one.isStray ? 'stray' : ''),
      orphan: () => one.bucket === 'orphan' && `of ${one.instanceId}`,
      foreign: () => one.bucket === 'foreign' && `${one.foreignInstanceId}`,
    };
    return `${one.process.pid} ${one.bucket} ${detail[one.bucket]()}`.trim();
  });
}

test('what an agent has started is owned with it, wherever it hangs', () => {
  const agent = { processType: 'claude-cli', owner: chat, worktreePath: WORKTREE } as const;
  // 102 finds its owner two steps up, at 100. 103 takes its owner from startedBy and its worktree
  // from its marker. 104 inherits that owner, but only the worktreePath of the parent's row is
  // handed down, and that is null.
  const tree = verdicts(
    { pid: 100, ppid: MAIN, ...agent },
    { pid: 101, ppid: 100 },
    { pid: 102, ppid: 101 },
    { pid: 103, by: SELF, startedBy: chat },
    { pid: 104, ppid: 103 },
    // The number of the agent's process now belongs to somebody else's.
    { pid: 105, ...agent, by: 'live' },
  );
  expect(tree).toEqual([
    `100 owned by cli in ${WORKTREE}`,
    `101 owned by cli in ${WORKTREE}`,
    `102 owned by cli in ${WORKTREE}`,
    `103 owned by cli in ${WORKTREE}`,
    '104 owned by cli in null',
    '105 foreign live',
  ]);
});

test('only what a crashed instance has marked may be swept', () => {
  // Pid 2 names an instance of which no record tells, so it is suspected and not an orphan.
  const left = [row({ pid: 1, by: 'dead' }), row({ pid: 2, by: 'gone' }), row({ pid: 3, by: SELF })];
  const classified = classify(left, live, { knownWorktreePaths: new Set(['/repo']) });
  expect(selectSweepSet(classified).map(({ process }) => process.pid)).toEqual([1]);
});

test('what a person has started in a terminal goes on after a crash until it is ended by name', () => {
  // All three bear the marker of the dead instance, and the spawnKey decides between them.
  const left = verdicts(
    { pid: 100, by: 'dead', for: STARTED_BY_PERSON, command: 'tmux' },
    { pid: 101, ppid: 100, by: 'dead', for: STARTED_BY_PERSON, command: 'vim notes' },
    { pid: 102, by: 'dead', for: 'panel' },
  );
  expect(left).toEqual(['100 suspected stray', '101 suspected stray', '102 orphan of dead']);
});

test('what runs on by itself is a stray, but not while something else looks after it', () => {
  // 102 hangs on systemd, which does not count as looking after it. 103 names a worktree outside
  // the known paths. 104 has our marker, but its parent is an unmarked tmux. 106 is suspected for
  // its command alone.
  const processes = verdicts(
    { pid: 100, by: SELF },
    { pid: 101, ppid: 100, by: SELF },
    { pid: 102, ppid: 2, by: 'quit long ago' },
    { pid: 103, by: 'quit long ago', in: '/elsewhere' },
    { pid: 104, ppid: 105, by: SELF },
    { pid: 105, command: 'tmux' },
    { pid: 106, command: `vim ${WORKTREE}/a.ts` },
  );
  expect(processes).toEqual([
    '100 suspected stray',
    '101 suspected stray',
    '102 suspected stray',
    '103 suspected',
    '104 suspected',
    '105 foreign null',
    '106 suspected',
  ]);
});

test('what the program does itself belongs to nobody', () => {
  // The command names a known worktree, but the walk up meets MAIN before commands are looked at.
  expect(verdicts({ pid: 100, ppid: MAIN, command: `du -sk -- ${WORKTREE}` })).toEqual(['100 foreign null']);
});

test('another instance and its agents stay its own, however it was started', () => {
  const terminal = { kind: 'run-shell', runId: 'session', terminalId: 'tab' } as const;
  const processes = verdicts(
    { pid: 100, ppid: SIBLING_MAIN, command: `du -sk -- ${WORKTREE}` },
    { pid: 101, by: 'sibling' },
    { pid: 102, by: 'live' },
  );
  expect(processes).toEqual(['100 foreign sibling', '101 foreign sibling', '102 foreign live']);

  // Started from a terminal here, and one from the terminal of an instance that has crashed since.
  const nested = buildLiveInstanceSet(
    SELF,
    MAIN,
    [record('dead', 12)],
    () => false,
    new Map([
      [203, 'ours started it'],
      [303, 'it outlived its starter'],
    ]),
  );
  // The walk up from 203 takes 202 along and stops at 201, which has an owner. From 303 it takes
  // 302 and 301, which would otherwise be orphans of the dead instance, as 304 is.
  const rows = [
    { pid: MAIN },
    { pid: 201, ppid: MAIN, owner: terminal, by: SELF },
    { pid: 202, ppid: 201, command: 'npm start', by: SELF },
    { pid: 203, ppid: 202, by: SELF },
    { pid: 301, by: 'dead', command: 'bash' },
    { pid: 302, ppid: 301, by: 'dead', command: 'npm start' },
    { pid: 303, ppid: 302, by: 'dead' },
    { pid: 304, by: 'dead', command: 'vite' },
  ].map(row);
  const buckets = classify(rows, nested, { knownWorktreePaths: new Set() }).map(({ bucket }) => bucket);
  expect(buckets).toEqual([
    'foreign',
    ...['owned', 'foreign', 'foreign'],
    ...['foreign', 'foreign', 'foreign', 'orphan'],
  ]);
});

test('a folder is not mentioned by a longer name', () => {
  // The last one has the longer name first, so the search must go on after a match that fails.
  const commands = ['ls /wt/a', 'ls "/wt/a"', 'ls /wt/a/b', 'ls /wt/ab', 'ls /wt/a-b', 'x /wt/ab /wt/a'];
  expect(commands.filter((command) => mentionsPath(command, '/wt/a'))).toEqual([
    ...commands.slice(0, 3),
    commands[5],
  ]);
  expect(mentionsPath('anything', '')).toBe(false);
});
