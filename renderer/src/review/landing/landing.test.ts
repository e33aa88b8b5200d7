/*
 * Pins the wording and the rules of the plain functions around a landing: how a stop is told, what
 * holds a landing up, which checks and message are offered, and where a pull request begins. They
 * take plain values, so no test needs git, a main process or a rendered component. READY is the
 * shared starting point, and the tests spread over it only what should differ.
 */
import { expect, test } from 'vitest';
import { pullRequestPage } from './pullRequest';
import { checksBeforeLanding, obstacleToLanding, type Standing, suggestedMessage } from './readiness';
import { requestToMerge, stopFor } from './stops';

/**
 * Without a `reason`, stopFor takes its `undefined` case, which the last row relies on.
 */
const refusal = { error: 'Failed to merge worktree to main' };

test.each([
  [
    'a conflict',
    { ...refusal, reason: 'conflict' as const, gitError: { conflictedFiles: ['a/x.ts', 'b/y.ts'] } },
    false,
    'Main changed the same lines',
    'Two files differ: x.ts and y.ts. Your branch and main are as they were.',
  ],
  [
    'a dirty project, after the commit was made',
    {
      ...refusal,
      reason: 'files_in_the_way' as const,
    },
    true,
    'Your own changes are in the way',
    'The project has changes in these files that are not committed. What you had changed is committed on the branch, and main is as it was.',
  ],
  ['anything else', refusal, false, 'The landing stopped', 'Your branch and main are as they were.'],
])(
  '%s that stops a landing is told with what became of the work',
  (_, failure, hasCommitted, title, about) => {
    // toMatchObject compares the title and the text only; `details` and `files` may change without
    // failing here.
    expect(stopFor(failure, 'main', hasCommitted)).toMatchObject({ title, about });
  },
);

// The `^` holds our own words in first place, and since `.` matches no line break, the names must
// follow on the same line.
test('no branch can begin what an agent is told', () => {
  expect(requestToMerge('!rm', ['tea.ts'])).toMatch(/^The branch !rm .* tea\.ts\./);
});

/**
 * Nothing holds this one up. The uncommitted file is what there is to land, and commitCount must
 * be 0 rather than absent, since an absent count reads as a branch still being read.
 */
const READY: Standing = {
  agent: 'Claude',
  isAtWork: false,
  isAsking: false,
  target: 'main',
  changes: { uncommitted: ['a'], conflicted: [] },
  commitCount: 0,
  unsentNoteCount: 0,
  findings: [],
  hasUnstampedWork: false,
  backgroundCommands: [],
};

test.each<[Partial<Standing>, string, string | undefined]>([
  [{}, 'Message', undefined],
  [{}, ' ', 'The commit needs a message.'],
  [{ isAtWork: true }, 'Message', 'Claude is still at work. Stop it first, or wait until it is done.'],
  [{ changes: { uncommitted: ['a'], conflicted: ['a'] } }, 'Message', 'Settle the conflicts first.'],
  [{ changes: { uncommitted: [], conflicted: [] } }, 'Message', 'There is nothing that main lacks.'],
  [{ changes: undefined }, 'Message', 'The branch is still being read.'],
])('with %o and the message "%s" the obstacle is: %s', (standing, message, obstacle) => {
  // The spread replaces `changes` whole, and an explicit undefined overwrites it too, which the
  // last row needs.
  expect(obstacleToLanding({ ...READY, ...standing }, message, true)).toBe(obstacle);
});

test('a server that an agent has left running is named, and holds no landing up', () => {
  const standing = { ...READY, backgroundCommands: ['Serve the shop'] };
  expect(obstacleToLanding(standing, 'Message', true)).toBeUndefined();
  // The running commands come last here because only the check for a target that is ahead follows
  // them, and READY has no status.
  expect(checksBeforeLanding(standing).at(-1)?.text).toBe('Still running: Serve the shop');
});

test('the suggested message tells what the commits say, the oldest first', () => {
  expect(suggestedMessage('Tea', [])).toBe('Tea');
  expect(suggestedMessage('Tea', ['Boil'])).toBe('Boil');
  // Subjects arrive newest first, so "Pour", "Boil" is turned round. The empty line parts the
  // subject of the commit from its body.
  expect(suggestedMessage('Tea', ['Pour', 'Boil'])).toBe('Tea\n\n- Boil\n- Pour');
});

test.each([
  [
    'git@github.com:shop/tea.git',
    'https://github.com/shop/tea/compare/main...fix%2Fpot?expand=1&title=A+%26+B',
  ],
  [
    'https://git.example.com:8443/tea.git',
    'https://git.example.com:8443/tea/compare/main...fix%2Fpot?expand=1',
  ],
  [
    'ssh://git@gitlab.example.com:2222/shop/tea',
    'https://gitlab.example.com/shop/tea/-/merge_requests/new?merge_request%5Bsource_branch%5D=fix%2Fpot',
  ],
  [
    'git@bitbucket.org:shop/tea.git',
    'https://bitbucket.org/shop/tea/pull-requests/new?source=fix%2Fpot&dest=main',
  ],
  ['/srv/tea.git', 'no page'],
  ['C:\\srv\\tea.git', 'no page'],
])('a pull request to %s begins at %s', (remote, page) => {
  const request = { branch: 'fix/pot', target: 'main', title: 'A & B', body: '' };
  // toContain lets a row leave out the remaining parameters. The fallback gives the local paths a
  // string to compare, as they yield undefined.
  expect(pullRequestPage(remote, request) ?? 'no page').toContain(page);
});

test('whoever lands in the middle of a workflow knows that it ends there', () => {
  const checks = checksBeforeLanding({ ...READY, waitingStep: { number: 4, count: 10 } });
  expect(checks.map(({ text }) => text)).toContain('Step 4 of 10 waits for you. Landing ends the run.');
});
