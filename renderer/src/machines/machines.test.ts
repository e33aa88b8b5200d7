/*
 * Checks on plain data, with nothing rendered, how a command line gets its program name and how
 * one snapshot is divided up. The strays that groupProcesses returns are handed on to
 * findLeftovers, so the last assertion depends on both functions. Small builders fill in the
 * fields that the assertions do not look at.
 */
import { expect, test } from 'vitest';
import type { SystemProcessEntry, SystemSnapshot } from '../../../shared/types/systemSnapshot';
import { findLeftovers } from './leftOver/leftovers';
import { programOf } from './processes';
import { groupProcesses } from './running/processGroups';

// After an interpreter, words that begin with a dash are skipped, so "sh -c npm run dev" gives
// npm. "-zsh" loses its dash, and as no word follows, the interpreter's own name stays.
test.each([
  ['/usr/bin/node --watch /repo/node_modules/.bin/vite --port 5173', 'vite'],
  ['/home/ada/.local/bin/claude --output-format stream-json', 'claude'],
  ['node (vitest 3)', 'vitest'],
  ['python3 -m http.server', 'http.server'],
  ['sh -c npm run dev', 'npm'],
  ['-zsh', 'zsh'],
  ['node', 'node'],
])('"%s" is called %s', (command, name) => {
  expect(programOf(command)).toBe(name);
});

const WORKTREE = '/repo/worktrees/tea';
const own = { ppid: 1, processType: 'unknown', pcpu: 1, pmem: 1, etimeSeconds: 1, owner: null } as const;

const owned = (pid: number, sessionId: string, worktreePath: string): SystemProcessEntry => ({
  ...{ bucket: 'owned', pid, command: 'claude', worktreePath },
  ...{ ...own, owner: { kind: 'cli', panelId: 'panel', sessionId } },
});
const stray = (pid: number, worktreePath: string): SystemProcessEntry => ({
  ...{ bucket: 'suspected', isStray: true, pid, command: 'vite', worktreePath, ...own },
});
/**
 * The parent defaults to 1, which is no orphan's pid here, so such a process is the root of its
 * family.
 */
const orphan = (pid: number, ppid = 1): SystemProcessEntry => ({
  ...{ bucket: 'orphan', sweepEligible: true, instanceId: 'dead', pid, command: `p${pid}` },
  ...{ worktreePath: null, ...own, ppid },
});
const tree = (path: string, tag: SystemSnapshot['worktrees'][number]['tag']) => ({
  ...{ path, tag, branch: null, sessionId: null, runId: null },
  usage: { status: 'measured', bytes: 5 } as const,
});

test('processes stand with their session, what nobody uses apart, and other projects show nothing', () => {
  const snapshot = {
    memoryBytes: 1000,
    worktrees: [
      tree('/repo', 'project-checkout'),
      tree(WORKTREE, 'session-owned'),
      tree('/repo/worktrees/old', 'orphaned'),
      tree('/repo/other', 'other-project'),
    ],
    processes: [
      owned(1, 'tea', WORKTREE),
      owned(2, 'in another project', '/repo/other'),
      owned(3, 'in the checkout', '/repo'),
      stray(4, WORKTREE),
      stray(5, '/repo/worktrees/gone'),
      stray(6, '/elsewhere'),
      orphan(7),
      orphan(8, 7),
      { bucket: 'foreign', foreignInstanceId: 'x' },
    ],
  } as SystemSnapshot;
  const { groups, strays, others } = groupProcesses(snapshot, {
    sessions: [{ id: 'tea', worktreePath: WORKTREE }],
    runs: [],
  });
  // Stray 4 joins "tea" because its path equals that session's worktree. Process 2 is dropped, as
  // its innermost worktree is another project's. Process 3 gets a group without a listed session,
  // because the checkout is around it.
  expect(groups.map(({ id, processes }) => [id, ...processes.map(({ pid }) => pid)])).toEqual([
    ['tea', 1, 4],
    ['in the checkout', 3],
  ]);
  expect(others).toEqual([1]);
  // Orphans 7 and 8 have 1 percent each of 1000 bytes, hence 20 B. Stray 6 is missing, since no
  // worktree is around it.
  expect(findLeftovers(snapshot, strays)).toMatchObject([
    { name: 'p7', pids: [7, 8], size: '20 B', isStray: false },
    { name: 'Worktree “old”', worktreePath: '/repo/worktrees/old', size: '5 B' },
    { name: 'vite, in “gone”', pids: [5], isStray: true },
  ]);
});
