import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  type GitProject,
  gitProject,
  recordingLogger,
  temporaryFolder,
  useAwkwardGitSettings,
} from '../../../../test/builders';
import { MergeConflictError, WorktreeManager } from '../worktreeManager';
import { noteMove } from './wholeMove';

useAwkwardGitSettings();

const logger = recordingLogger();
const worktrees = new WorktreeManager({ logger });

/** A project with one session, whose branch has a commit for each of these files. */
async function projectWithWork(...files: string[]) {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  await commitFiles(project, files, worktreePath);
  return { project, worktreePath };
}

async function commitFiles(project: GitProject, files: string[], directory?: string) {
  for (const file of files) {
    project.write(file, `${file} of ${directory ?? 'main'}\n`, directory);
    await project.commit(`Add ${file}`, directory);
  }
}

/** The subjects of what the project gained since its first commit, newest first. */
const landed = async (project: GitProject) =>
  (await project.git(['log', '--format=%s', 'main', '--not', ':/First commit'])).split('\n').filter(Boolean);

const squash = (project: GitProject, worktreePath: string, message = 'Fix the login') =>
  worktrees.squashAndMergeWorktreeToMain(project.path, worktreePath, 'main', message);

const merge = (project: GitProject, worktreePath: string) =>
  worktrees.mergeWorktreeToMain(project.path, worktreePath, 'main');

test.each([false, true])(
  'a squashed branch is one commit with the given words, main moved: %s',
  async (hasMoved) => {
    const { project, worktreePath } = await projectWithWork('one.txt', 'two.txt');
    if (hasMoved) await commitFiles(project, ['other.txt']);
    const hook = join(project.path, '.git/hooks/prepare-commit-msg');
    mkdirSync(join(hook, '..'), { recursive: true });
    writeFileSync(hook, '#!/bin/sh\necho "Signed-off-by: hook" >> "$1"\n');
    chmodSync(hook, 0o755);

    const message = 'Fix the login\n\n# Why\nIt was broken.';
    await squash(project, worktreePath, message);
    expect(await project.git(['log', '-1', '--format=%B'])).toBe(`${message}\n`);
    expect(await landed(project)).toEqual(['Fix the login', ...(hasMoved ? ['Add other.txt'] : [])]);
    for (const file of ['one.txt', 'two.txt']) expect(existsSync(join(project.path, file))).toBe(true);
    // The session goes on from what landed.
    expect(await project.git(['rev-parse', 'fix'])).toBe(await project.git(['rev-parse', 'main']));
    expect(await project.git(['status', '--porcelain', '-uall'], worktreePath)).toBe('');
    expect(await worktrees.getBranchLandingState(worktreePath, 'main')).toMatchObject({ landed: true });
  },
);

test('a branch can land with its commits, on top of what landed before', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt', 'two.txt');
  await commitFiles(project, ['README.md']);
  utimesSync(join(worktreePath, 'README.md'), new Date(), new Date()); // a build may write what is there already
  await project.git(['branch', '--no-track', 'kept', 'fix~1']);
  const kept = await project.git(['rev-parse', 'kept']);
  project.write('two.txt', 'more', worktreePath);
  await project.git(['commit', '--quiet', '-a', '--cleanup=verbatim', '-m', 'More\n\n# Why'], worktreePath);
  await merge(project, worktreePath);
  expect(await landed(project)).toEqual(['More', 'Add two.txt', 'Add one.txt', 'Add README.md']);
  expect(await project.git(['log', '-1', '--format=%B'])).toBe('More\n\n# Why\n');
  expect(await project.git(['rev-parse', 'kept'])).toBe(kept);
});

test.each([
  ['squashed', squash, ['Fix the login', 'Add later.txt', 'Add same.txt']],
  [
    'with its commits',
    merge,
    ["Merge branch 'fix'", 'Add later.txt', 'Both', 'Add same.txt', 'Add same.txt'],
  ],
])('a branch that lands %s keeps what a merge in it has changed and settled', async (_, land, subjects) => {
  const { project, worktreePath } = await projectWithWork('same.txt');
  await commitFiles(project, ['same.txt']);
  await project.git(['merge', '--quiet', '--no-commit', 'main'], worktreePath).catch(() => {});
  project.write('same.txt', 'what both meant\n', worktreePath);
  project.write('only-in-merge.txt', 'precious\n', worktreePath);
  await project.commit('Both', worktreePath);
  await commitFiles(project, ['later.txt']);

  await land(project, worktreePath);
  expect(readFileSync(join(project.path, 'same.txt'), 'utf8')).toBe('what both meant\n');
  expect(readFileSync(join(project.path, 'only-in-merge.txt'), 'utf8')).toBe('precious\n');
  expect(existsSync(join(worktreePath, 'later.txt'))).toBe(true);
  expect((await landed(project)).sort()).toEqual([...subjects].sort());
});

test.each([
  ['squashed', squash],
  ['with its commits', merge],
])('a branch that lands %s has landed when main got the same change from elsewhere', async (_, land) => {
  const { project, worktreePath } = await projectWithWork('same.txt');
  project.write('same.txt', `same.txt of ${worktreePath}\n`);
  await project.commit('Same');
  await land(project, worktreePath);
  expect(await landed(project)).toEqual(['Same']);
  expect(await worktrees.getBranchLandingState(worktreePath, 'main')).toMatchObject({ landed: true });
});

test('an ignored file is never written over, neither in the project nor in the worktree', async () => {
  const { project, worktreePath } = await projectWithWork();
  writeFileSync(join(project.path, '.git/info/exclude'), '.env\n');
  project.write('.env', 'KEY=mine');
  project.write('.env', 'KEY=example', worktreePath);
  await project.git(['add', '--force', '.env'], worktreePath);
  await project.commit('Example', worktreePath);
  await expect(merge(project, worktreePath)).rejects.toMatchObject({
    reason: 'files_in_the_way',
    gitOutput: expect.stringContaining('.env'),
  });
  expect(readFileSync(join(project.path, '.env'), 'utf8')).toBe('KEY=mine');

  const other = await worktrees.createWorktree(project.path, 'other');
  await commitFiles(project, ['one.txt'], other.worktreePath);
  project.write('.env', 'KEY=theirs', other.worktreePath);
  await project.git(['add', '--force', '.env']);
  await project.commit('Main tracks it');
  await expect(squash(project, other.worktreePath)).rejects.toMatchObject({
    originalError: { message: expect.stringContaining('.env in the worktree is in the way') },
  });
  expect(readFileSync(join(other.worktreePath, '.env'), 'utf8')).toBe('KEY=theirs');
  expect(await landed(project)).toEqual(['Main tracks it']);
});

test.each([
  ['squashed', squash, /^Failed to squash and merge/],
  ['with its commits', merge, /^Failed to merge worktree to main$/],
])('a conflict stops a branch that lands %s, and changes nothing', async (_, land, message) => {
  const { project, worktreePath } = await projectWithWork('one.txt', 'same.txt');
  await commitFiles(project, ['same.txt']);
  project.write('draft.txt', 'unfinished', worktreePath);
  project.write('README.md', 'being edited');
  const before = await project.git(['show-ref']);

  await expect(land(project, worktreePath)).rejects.toMatchObject({
    reason: 'conflict',
    message: expect.stringMatching(message),
    originalError: {
      message: 'Failed to rebase worktree onto main. Conflicts must be resolved first.',
      files: ['same.txt'],
    },
    gitOutput: expect.stringContaining('Merge conflict in same.txt'),
  });
  expect(await project.git(['show-ref'])).toBe(before);
  expect(await worktrees.getProjectMainBranch(worktreePath)).toBe('fix');
  expect(await project.git(['status', '--porcelain', '-uall'], worktreePath)).toBe('?? draft.txt');
  expect(await project.git(['status', '--porcelain', '-uno'])).toBe(' M README.md');
});

test.each([
  ['A new file', 'squashed', squash, 'one.txt'],
  ['An edited file', 'with its commits', merge, 'README.md'],
])('%s in the way gives a branch that lands %s its commits back', async (_, __, land, inTheWay) => {
  const { project, worktreePath } = await projectWithWork('one.txt', 'README.md');
  await commitFiles(project, ['other.txt']);
  project.write(inTheWay, 'not committed');
  const before = await project.git(['show-ref']);
  await expect(land(project, worktreePath)).rejects.toMatchObject({
    reason: 'files_in_the_way',
    gitOutput: expect.stringContaining('would be overwritten by merge'),
  });
  expect(await project.git(['show-ref'])).toBe(before);
  expect(readFileSync(join(project.path, inTheWay), 'utf8')).toBe('not committed');
  expect(existsSync(join(worktreePath, 'other.txt'))).toBe(false);
});

test('nothing lands from or onto a checkout that is not ready', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const refusal = (land = merge(project, worktreePath)) =>
    land.then(
      () => 'landed',
      (error) => error.originalError.message,
    );

  project.write('one.txt', 'edited', worktreePath);
  expect(await refusal()).toContain('uncommitted changes');
  await project.git(['checkout', '--quiet', '--', '.'], worktreePath);

  await project.git(['checkout', '--quiet', '--detach'], worktreePath);
  expect(await refusal()).toContain('no branch checked out');
  await project.git(['checkout', '--quiet', 'fix'], worktreePath);

  await project.git(['checkout', '--quiet', '-b', 'hotfix']);
  expect(await refusal()).toBe('The project has hotfix checked out, not main.');
  await project.git(['checkout', '--quiet', 'main']);

  project.write('new.txt', 'mine', worktreePath);
  await commitFiles(project, ['new.txt']);
  expect(await refusal()).toContain('new.txt in the worktree is in the way');
  await project.git(['reset', '--quiet', '--hard', 'HEAD~1']);

  // Git would answer for the project here.
  project.write('worktrees/gone/notes.txt', 'left behind');
  expect(await refusal(merge(project, join(project.path, 'worktrees/gone')))).toContain('no worktree');

  const nothing = 'No commits to merge. The branch is already up to date with main.';
  const { worktreePath: idle } = await worktrees.createWorktree(project.path, 'idle');
  expect(await refusal(merge(project, idle))).toBe(nothing);
  expect(await refusal(squash(project, idle))).toBe(nothing);
  expect(await landed(project)).toEqual([]);
});

test('work lands on no branch that somebody has checked out meanwhile', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const before = await project.git(['rev-parse', 'main', 'fix']);
  let asked = 0;
  const confirm = () => {
    if (++asked === 2) execFileSync('git', ['checkout', '--quiet', '-b', 'hotfix'], { cwd: project.path });
  };
  const landing = worktrees.mergeWorktreeToMain(project.path, worktreePath, 'main', confirm);
  await expect(landing).rejects.toMatchObject({
    originalError: { message: expect.stringContaining('hotfix') },
  });
  expect(await project.git(['rev-parse', 'hotfix', 'fix'])).toBe(before);
});

test('branches that land at the same moment queue', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const other = await worktrees.createWorktree(project.path, 'other');
  await commitFiles(project, ['two.txt'], other.worktreePath);
  await Promise.all([squash(project, worktreePath, 'First'), merge(project, other.worktreePath)]);
  expect(await landed(project)).toEqual(['Add two.txt', 'First']);
});

/** Signs every commit of the project, and does `work` while it is about it. */
async function signCommits(project: GitProject, work = 'true') {
  const signer = join(temporaryFolder(), 'signer');
  const sign = 'cat > /dev/null\necho signature\necho "\n[GNUPG:] SIG_CREATED " >&2';
  writeFileSync(signer, `#!/bin/sh\n${work} > /dev/null\n${sign}\n`);
  chmodSync(signer, 0o755);
  await project.git(['config', 'gpg.program', signer]);
  await project.git(['config', 'commit.gpgSign', 'true']);
}

test('a squashed commit is signed when the user signs commits', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  await signCommits(project);
  await squash(project, worktreePath);
  expect(await project.git(['cat-file', 'commit', 'main'])).toContain('gpgsig signature');
});

test.each([
  ['lands', 'other.txt', 3],
  ['contradicts the main branch', 'same.txt', 1],
])('an agent keeps what it edits while its branch %s', async (_, fileOnMain, commitsOnMain) => {
  const { project, worktreePath } = await projectWithWork('one.txt', 'same.txt');
  await commitFiles(project, [fileOnMain]);
  const readme = join(worktreePath, 'README.md');
  const edit = `(echo "being edited" > ${readme})`;
  await signCommits(project, edit);
  await project.git(['config', 'merge.tea.driver', `${edit}; false`]);
  writeFileSync(join(project.path, '.git/info/attributes'), 'same.txt merge=tea\n');
  await merge(project, worktreePath).catch(() => {});
  expect(await landed(project)).toHaveLength(commitsOnMain);
  expect(readFileSync(readme, 'utf8')).toBe('being edited\n');
});

/** Kills the git that changes the project's files, with some of them still to come. */
async function cutOffIn(project: GitProject) {
  const cut = `[ "$(pwd -P)" = "${realpathSync(project.path)}" ] && kill -KILL $PPID; cat`;
  await project.git(['config', 'filter.cut.smudge', cut]);
  writeFileSync(join(project.path, '.git/info/attributes'), 'z*.txt filter=cut\n');
}

/** A branch that adds, changes and deletes files. */
async function projectWithChanges() {
  const project = await gitProject();
  await commitFiles(project, ['gone.txt', 'kept.txt', 'both']);
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  for (const file of ['gone.txt', 'both']) rmSync(join(worktreePath, file));
  await commitFiles(project, ['README.md', 'both/a.txt', 'new/a.txt', 'z1.txt', 'z2.txt'], worktreePath);
  project.write('kept.txt', 'being edited');
  return { project, worktreePath };
}

const uncommitted = async (project: GitProject, directory?: string) =>
  (await project.git(['status', '--porcelain', '-uall', '--', '.', ':!worktrees'], directory)).split('\n');

test('a landing whose git is killed leaves both checkouts as they were, and succeeds the next time', async () => {
  const { project, worktreePath } = await projectWithChanges();
  const before = await project.git(['show-ref']);
  await cutOffIn(project);
  await expect(squash(project, worktreePath)).rejects.toThrow();
  expect(await uncommitted(project)).toEqual([' M kept.txt']);
  expect(await uncommitted(project, worktreePath)).toEqual(['']);
  expect(await project.git(['show-ref'])).toBe(before);

  await project.git(['config', '--unset', 'filter.cut.smudge']);
  await squash(project, worktreePath);
  expect((await landed(project))[0]).toBe('Fix the login');
});

test('the next start takes back what a landing has left, and nothing that the person has written since', async () => {
  const { project } = await projectWithChanges();
  const [from = '', to = ''] = (await project.git(['rev-parse', 'main', 'fix'])).split('\n');
  await noteMove({ place: project.path, from, to, target: 'main' }, spawnSync('true').pid);
  await cutOffIn(project);
  await project.git(['-c', 'merge.autoStash=false', 'merge', '--ff-only', 'fix']).catch(() => {});
  const half = [' M README.md', ' D gone.txt', ' M kept.txt', '?? new/a.txt'];
  expect(await uncommitted(project)).toEqual(expect.arrayContaining(half));
  project.write('README.md', 'mine');
  project.write('new/mine.txt', 'mine');
  for (const lock of ['HEAD.lock', 'refs/heads/main.lock']) project.write(`.git/${lock}`, '');

  await project.git(['config', 'filter.cut.smudge', 'cat']);
  await worktrees.finishCutOffWork(project.path); // no filter runs that nobody trusts
  expect(await uncommitted(project)).toContain('?? new/a.txt');
  await worktrees.finishCutOffWork(project.path, true);
  expect(await uncommitted(project)).toEqual([' M README.md', ' M kept.txt', '?? new/mine.txt']);
  expect(readFileSync(join(project.path, 'README.md'), 'utf8')).toBe('mine');
  await project.commit('Nothing holds git up');
});

test('work has landed when its branch holds it, whatever git says or still does', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const before = await project.git(['rev-parse', 'main', 'fix']);
  await project.git(['branch', 'hotfix']);
  // Somebody turns to another branch while git writes the files.
  const place = realpathSync(project.path);
  const turn = `[ "$(pwd -P)" = "${place}" ] && git symbolic-ref HEAD refs/heads/hotfix; cat`;
  await project.git(['config', 'filter.turn.smudge', turn]);
  writeFileSync(join(project.path, '.git/info/attributes'), 'one.txt filter=turn\n');
  await expect(merge(project, worktreePath)).rejects.toThrow();
  expect(await project.git(['rev-parse', 'main', 'fix'])).toBe(before);
  await project.git(['config', '--unset', 'filter.turn.smudge']);
  await project.git(['checkout', '--quiet', 'main']);

  const hook = join(project.path, '.git/hooks/post-merge');
  mkdirSync(join(hook, '..'), { recursive: true });
  writeFileSync(hook, `#!/bin/sh\nwhile [ -e "${hook}" ]; do sleep 0.1; done\n`);
  chmodSync(hook, 0o755);
  await merge(project, worktreePath);
  // The program may end meanwhile, and that git with its hook goes on.
  const [from = '', to = ''] = (await project.git(['rev-parse', 'main~1', 'main'])).split('\n');
  await noteMove({ place: project.path, from, to, target: 'main' }, process.ppid);
  await commitFiles(project, ['two.txt'], worktreePath);
  await merge(project, worktreePath);
  rmSync(hook);
  expect(await landed(project)).toEqual(['Add two.txt', 'Add one.txt']);
});

test('a landing that was killed in its last moment leaves no submodule staged', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const head = await project.git(['rev-parse', 'HEAD']);
  const link = ['update-index', '--add', '--cacheinfo', `160000,${head},library`];
  mkdirSync(join(worktreePath, 'library'));
  await project.git(link, worktreePath);
  await project.git(['commit', '--quiet', '-m', 'Library'], worktreePath);
  const hook = join(project.path, '.git/hooks/reference-transaction');
  mkdirSync(join(hook, '..'), { recursive: true });
  const kill = '[ "$1" = prepared ] && grep -q refs/heads/main && kill -KILL $PPID\ntrue\n';
  writeFileSync(hook, `#!/bin/sh\n${kill}`);
  chmodSync(hook, 0o755);
  await expect(merge(project, worktreePath)).rejects.toThrow();
  rmSync(hook);
  expect(await uncommitted(project)).toEqual(['']);
  await merge(project, worktreePath);
  expect(await landed(project)).toEqual(['Library', 'Add one.txt']);
});

test.each([
  ['a program beside this one', ({ pid }: ChildProcess) => pid],
  ['a git that outlived the last quit', () => spawnSync('true').pid],
])('nothing lands where %s still moves files', async (_, moverOf) => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  const [from = '', to = ''] = (await project.git(['rev-parse', 'main', 'fix'])).split('\n');
  const earlier = spawn('cat', [], { argv0: `git merge ${to}` });
  await noteMove({ place: project.path, from, to, target: 'main' }, moverOf(earlier));
  await expect(merge(project, worktreePath)).rejects.toMatchObject({
    originalError: { message: expect.stringContaining('still busy with an earlier landing') },
  });
  earlier.kill();
  await once(earlier, 'exit');
  await merge(project, worktreePath);
  expect(await landed(project)).toEqual(['Add one.txt']);
});

test('what an agent commits while its branch lands is left for the next landing', async () => {
  const { project, worktreePath } = await projectWithWork('one.txt');
  await signCommits(
    project,
    `git -C ${worktreePath} commit --no-gpg-sign --allow-empty --message "Late work"`,
  );
  await expect(squash(project, worktreePath)).rejects.toThrow('new commits since this landing began');
  expect(await landed(project)).toEqual([]);
  expect(await project.git(['log', '-2', '--format=%s', 'fix'])).toBe('Late work\nAdd one.txt');
});

test('lanes join their integration branch one after another, and main stays', async () => {
  const project = await gitProject();
  await worktrees.createBranchRef(project.path, 'sprint', 'main');
  const lane = (name: string) => worktrees.createWorktree(project.path, name, name, 'sprint');
  const lanes = await Promise.all(['a', 'b', 'clash', 'idle'].map(lane));
  const [a, b, clash, idle] = lanes.map(({ worktreePath }) => worktreePath) as [
    string,
    string,
    string,
    string,
  ];
  await commitFiles(project, ['a.txt'], a);
  await commitFiles(project, ['b.txt'], b);
  await commitFiles(project, ['a.txt'], clash);
  const join = (worktreePath: string) =>
    worktrees.mergeWorktreeToBranch(project.path, worktreePath, 'sprint');

  await join(a);
  await join(b);
  const integrated = await project.git(['rev-parse', 'sprint']);
  expect(await project.git(['rev-parse', 'b'])).toBe(integrated);
  expect(await project.git(['ls-tree', '--name-only', 'sprint'])).toBe('README.md\na.txt\nb.txt');

  await expect(join(clash)).rejects.toThrow(MergeConflictError);
  expect(await project.git(['status', '--porcelain', '-uall'], clash)).toBe('');
  await join(idle);
  expect(await project.git(['rev-parse', 'sprint'])).toBe(integrated);
  expect(await landed(project)).toEqual([]);
});

test('the commands for landing by hand do what they say', async () => {
  const kept = ['Add two.txt', 'Add one.txt', 'Add other.txt'];
  for (const [branch, recipe, subjects] of [
    ['fix', worktrees.generateSquashCommands('main', 'fix'), ['Your commit message', 'Add other.txt']],
    ["fix'(1);false", worktrees.generateMergeCommands('main', "fix'(1);false"), kept],
  ] as const) {
    const { project, worktreePath } = await projectWithWork('one.txt', 'two.txt');
    await project.git(['branch', '--move', 'fix', branch]);
    await commitFiles(project, ['other.txt']);
    const inProject = recipe.findIndex((line) => line.startsWith('# In main repo'));
    const run = (lines: string[], cwd: string) =>
      execFileSync('sh', ['-e'], { cwd, input: lines.join('\n'), stdio: ['pipe', 'ignore', 'ignore'] });
    run(recipe.slice(0, inProject), worktreePath);
    run(recipe.slice(inProject), project.path);
    expect(await landed(project)).toEqual(subjects);
  }
  expect(worktrees.generateMergeCommands('--exec=id', 'fix')).toContain('git rebase refs/heads/--exec=id');
});

test('a push creates the remote branch, and a refused one says why', async () => {
  const project = await gitProject({ origin: true });
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  expect((await worktrees.gitPush(worktreePath)).output).toContain('[new branch]');
  expect((await worktrees.gitPush(worktreePath)).output).toContain('Everything up-to-date');
  expect(await project.git(['rev-parse', '--abbrev-ref', 'fix@{upstream}'])).toBe('origin/fix');

  await project.git(['commit', '--quiet', '--amend', '--message', 'Other history'], worktreePath);
  await expect(worktrees.gitPush(worktreePath)).rejects.toMatchObject({
    gitOutput: expect.stringContaining('non-fast-forward'),
    workingDirectory: worktreePath,
  });
  rmSync(worktreePath, { recursive: true });
  mkdirSync(worktreePath);
  await expect(worktrees.gitPush(worktreePath)).rejects.toThrow('There is no worktree at');
});

test('the remote address is read without the token in it', async () => {
  const project = await gitProject();
  await expect(worktrees.getRemoteUrlAndBranch(project.path)).rejects.toThrow("No such remote 'origin'");
  await project.git(['remote', 'add', 'origin', 'https://ada:secret@example.com/shop.git']);
  expect(await worktrees.getRemoteUrlAndBranch(project.path)).toEqual({
    remoteUrl: 'https://example.com/shop.git',
    branchName: 'main',
  });
});
