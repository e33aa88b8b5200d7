/*
 * Exercises `GitDiffManager`, and the status and parsing code beside it, on real repositories
 * built with git in temporary folders. A typical test commits a known state, leaves further edits
 * uncommitted, and compares the answers for that path with exact file lists and line counts.
 * Several tests plant commands that append to a `started` file, so the existence and content of
 * that file show which programs git ran. The permission trust resolver is state shared by the
 * whole module, so a test that sets it registers its reset at once. The last two tests need no
 * repository and feed text straight to the parsers.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { DiffGroup, DiffScope } from '../../../shared/types/gitDiff';
import { gitProject, recordingLogger, temporaryFolder, useAwkwardGitSettings } from '../../../test/builders';
import { commitAll } from '../ipc/sessionGit/commitAll';
import { setProjectPermissionTrustResolver } from '../orchestrator/permissionRules';
import { createLaneProbes } from '../orchestrator/programmatic/commitIntegrity';
import { parseDiffStats, parseNumstat } from './git/gitDiffParsers';
import { namesOwnPrograms, readingEnv } from './git/ownPrograms';
import { readGitStatus } from './git/sessionStatus';
import { MAX_UNTRACKED_FILE_BYTES } from './git/untrackedFiles';
import { GitDiffManager } from './gitDiffManager';

useAwkwardGitSettings();

/**
 * One manager serves all the tests; the path given to a call is what tells the repositories apart.
 */
const diffs = new GitDiffManager(recordingLogger());
/**
 * Keep these in the order of a plain `sort()`, because sorted results are compared with this array
 * as it stands. The names bring a leading space, shell syntax, a tab, a non-ASCII letter and inner
 * spaces, some of which git quotes or escapes in its normal output.
 */
const ODD_NAMES = [' lead.txt', '$(weird)`file`.txt', 'a\tb.txt', 'héllo.txt', 'sp ace file.txt'];

/** The groups as "file +1 -0" lines; a file without counts stands alone. */
async function groupsOf(path: string, base: string | null) {
  // Pass null as `base` when there is nothing to compare commits with; the answer then carries
  // `committedUnavailable: true` next to an empty `committed` list.
  const { groups, committedUnavailable } = await diffs.getDiffGroups(path, base);
  const lines = ({ files, fileStats }: DiffGroup) =>
    files.map((file) => {
      const counts = fileStats[file];
      return counts ? `${file} +${counts.additions} -${counts.deletions}` : file;
    });
  const byScope = groups.map((group) => [group.scope, lines(group)]);
  // Keyed by scope, so the order of the groups does not matter to the tests. A group without files
  // still has to be returned by the manager: it becomes an empty list here, and a missing one
  // would fail the `toEqual` checks that expect `[]`.
  const answer: Record<DiffScope, string[]> = Object.fromEntries(byScope);
  return { ...answer, committedUnavailable };
}

test('changes are grouped by where they stand, and a file can be in several groups', async () => {
  // `code.txt` ends up in three versions: one line in the commit, two in the index, four on disk.
  // Each group counts just its own step, hence +1 for committed, +1 for staged and +2 for
  // unstaged, not +4 against the base.
  const project = await gitProject();
  const base = await project.git(['rev-parse', 'HEAD']);
  project.write('code.txt', 'one\n');
  await project.commit('Add code');
  project.write('code.txt', 'one\ntwo\n');
  await project.git(['add', '.']);
  project.write('code.txt', 'one\ntwo\nthree\nfour\n');
  project.write('new/notes.txt', 'a\nb\n');

  expect(await groupsOf(project.path, base)).toEqual({
    unstaged: ['code.txt +2 -0'],
    staged: ['code.txt +1 -0'],
    untracked: ['new/notes.txt +3 -0'], // as many rows as its text in the diff has
    committed: ['code.txt +1 -0'],
    committedUnavailable: false,
  });
  // The status has one entry per path with a flag for each place, so `code.txt` appears once
  // although it stands in three groups.
  expect(await diffs.getWorktreeStatus(project.path)).toEqual([
    { path: 'code.txt', staged: true, unstaged: true, untracked: false, conflicted: false },
    { path: 'new/notes.txt', staged: false, unstaged: false, untracked: true, conflicted: false },
  ]);
});

test('looking at a copied repository starts no program that it names, and writes nothing', async () => {
  const project = await gitProject();
  const started = join(temporaryFolder(), 'started');
  project.write('.gitattributes', '* filter=tea diff=tea');
  const commit = await project.commit('Attributes');
  // Each planted command logs the name of its setting and then passes its input on through `cat`,
  // so the log tells which kind of setting was obeyed.
  for (const setting of ['core.fsmonitor', 'filter.tea.clean', 'diff.tea.textconv', 'diff.tea.command'])
    await project.git(['config', setting, `echo ${setting} >> ${started}; cat`]);
  await project.git(['config', 'filter.tea.required', 'true']);
  project.write('README.md', 'edited');
  // The changed time no longer matches what the index recorded, so git cannot take the file as
  // unmodified from its timestamp. It has to read the content, which is when a clean filter would
  // run, and it would normally store the refreshed entry in the index.
  utimesSync(join(project.path, '.gitattributes'), 1, 1);
  const index = readFileSync(join(project.path, '.git/index'));

  // Goes through status, working directory capture, statistics, commit diff and groups, since any
  // of these could start a program by itself. The filter and the stale timestamp must not make
  // `.gitattributes` count as changed.
  const look = async () => {
    const status = await readGitStatus(project.path, project.path, new AbortController().signal);
    expect(status).toMatchObject({ state: 'modified', filesChanged: 1 });
    expect((await diffs.captureWorkingDirectoryDiff(project.path)).changedFiles).toEqual(['README.md']);
    expect((await diffs.getDiffStatsAgainstRef(project.path)).changedFiles).toEqual(['README.md']);
    await diffs.captureCommitDiff(project.path, `${commit}^`, commit);
    await groupsOf(project.path, null);
  };
  await look();
  expect(existsSync(started)).toBe(false);
  expect(readFileSync(join(project.path, '.git/index'))).toEqual(index);
  expect(namesOwnPrograms(project.path)).toBe(true);

  // Trust for this folder lets the clean filter run, as the content git compares depends on it.
  // The fsmonitor, textconv and external diff commands stay unused even then.
  setProjectPermissionTrustResolver((folder) => folder === project.path);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  await look();
  // The set drops repeated runs of the filter; the empty string is what `split` leaves after the
  // final newline.
  expect(new Set(readFileSync(started, 'utf8').split('\n'))).toEqual(new Set(['filter.tea.clean', '']));
});

test('a copied partial clone fetches what it lacks only with programs of the user', async () => {
  const project = await gitProject();
  const started = join(temporaryFolder(), 'started');
  project.write('README.md', 'edited');
  const commit = await project.commit('Edited');
  await project.git(['config', 'uploadpack.allowFilter', 'true']);
  const copy = join(temporaryFolder(), 'copy');
  await project.git([
    'clone',
    '--quiet',
    '--no-checkout',
    '--filter=blob:none',
    `file://${project.path}`,
    copy,
  ]);
  // Fetching a missing blob adds a pack, and with a pack limit of 1 that can set off automatic gc,
  // which calls this hook. The check for `started` below therefore covers the hook as well as the
  // upload program.
  const hook = join(copy, '.git/hooks/pre-auto-gc');
  writeFileSync(hook, `#!/bin/sh\necho hook >> ${started}\n`, { mode: 0o755 });
  await project.git(['-C', copy, 'config', 'gc.autoPackLimit', '1']);
  const look = () => diffs.captureCommitDiff(copy, `${commit}^`, commit);
  expect((await look()).diff).toContain('+edited');

  // Removes what the clone and the first look fetched, so the next look has to ask the remote
  // again, this time through the command the copy names.
  rmSync(join(copy, '.git/objects/pack'), { recursive: true });
  await project.git([
    '-C',
    copy,
    'config',
    'remote.origin.uploadpack',
    `echo own >> ${started}; git-upload-pack`,
  ]);
  // Failing is acceptable here, as the objects may be out of reach without the copy's own command.
  // What counts is that the command was not started.
  await look().catch(() => {});
  expect([namesOwnPrograms(copy), existsSync(started)]).toEqual([true, false]);
  await project.git(['-C', copy, 'config', 'gc.auto', '0']); // it would outlive the test
  setProjectPermissionTrustResolver(() => true);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));
  await look().catch(() => {});
  expect(readFileSync(started, 'utf8')).toContain('own');
});

test('a repository inside a trusted project starts no program of its own, and its edits show', async () => {
  const project = await gitProject();
  const started = join(temporaryFolder(), 'started');
  const make = async (path: string) => {
    await project.git(['init', '--quiet', path]);
    project.write(`${path}/.gitattributes`, '* filter=tea');
    project.write(`${path}/file`, 'one');
  };
  // The filter is configured after the commit, so the setup itself does not run it and leaves no
  // trace in `started`.
  const commitIn = async (path: string) => {
    await project.git(['-C', path, 'add', '.']);
    await project.git(['-C', path, 'commit', '--quiet', '-m', 'Inner']);
    await project.git(['-C', path, 'config', 'filter.tea.clean', `echo ${path} >> ${started}; cat`]);
    await project.git(['-C', path, 'config', 'filter.tea.required', 'true']);
  };
  await make('inner');
  await make('inner/deeper');
  // From the inside out: git refuses to add a nested repository that has no commit yet, and the
  // outer one records the commit that the nested one has checked out.
  await commitIn('inner/deeper');
  await commitIn('inner');
  await project.commit('Everything');
  project.write('inner/deeper/file', 'two');
  project.write('inner/file', 'two');
  // Even a resolver that trusts every folder must not let the nested repositories' filters run;
  // they would log `inner` or `inner/deeper`.
  setProjectPermissionTrustResolver(() => true);
  onTestFinished(() => setProjectPermissionTrustResolver(undefined));

  const look = () => readGitStatus(project.path, project.path, new AbortController().signal);
  expect(await look()).toMatchObject({ state: 'modified' });
  // The edits lie inside nested repositories, of which the project records just a commit, so there
  // is nothing for it to stage.
  await commitAll(project.path, 'Nothing to commit');
  await createLaneProbes(project.path, () => [], readingEnv).readLaneStart({ runId: 'r', itemId: 't' });
  expect(existsSync(started)).toBe(false);

  await project.git(['config', 'filter.tea.clean', `echo project >> ${started}; cat`]);
  await look();
  expect(new Set(readFileSync(started, 'utf8').split('\n'))).toEqual(new Set(['project', '']));

  // A fresh log and no project filter: from here on, a new `started` file can come only from the
  // fetch command configured below.
  rmSync(started);
  await project.git(['config', '--unset', 'filter.tea.clean']);
  const tree = await project.git(['-C', 'inner', 'rev-parse', 'HEAD^{tree}']);
  // A loose object is stored under the first two digits of its hash, with the rest as file name.
  // Without its HEAD tree, `inner` would have to fetch from the promisor remote, whose upload
  // command leaves a trace.
  rmSync(join(project.path, 'inner/.git/objects', tree.slice(0, 2), tree.slice(2)));
  for (const [name = '', value = ''] of [
    ['remote.lazy.promisor', 'true'],
    ['remote.lazy.url', project.path],
    ['remote.lazy.uploadpack', `echo fetch >> ${started}; git-upload-pack`],
  ])
    await project.git(['-C', 'inner', 'config', name, value]);
  await look().catch(() => {});
  expect(existsSync(started)).toBe(false);
});

test('commits are compared with the point where the branch left its base', async () => {
  const project = await gitProject();
  const first = await project.git(['rev-parse', 'HEAD']);
  project.write('later.txt', 'later\n');
  const later = await project.commit('Later');
  // `later` is now a commit the branch does not contain. The two share `first`, so nothing counts
  // as committed; a direct comparison with `later` would show `later.txt` as deleted.
  await project.git(['reset', '--quiet', '--hard', first]);
  project.write('README.md', 'edited\n');
  const edited = { unstaged: ['README.md +1 -1'], staged: [], untracked: [], committed: [] };
  expect(await groupsOf(project.path, later)).toEqual({ ...edited, committedUnavailable: false });

  // A commit made without a parent has no common ancestor with the branch, even though its tree is
  // the same. That is reported like a missing base, while the uncommitted groups still work.
  const unrelated = await project.git(['commit-tree', '-m', 'Other history', `${first}^{tree}`]);
  for (const base of [null, unrelated]) {
    expect(await groupsOf(project.path, base)).toEqual({ ...edited, committedUnavailable: true });
  }
});

test('a renamed file has its new name everywhere, and a conflict counts as unstaged only', async () => {
  const project = await gitProject();
  project.write('old name.txt', 'enough text\nto be seen\nas the same file\n');
  project.write('same.txt', 'start\n');
  await project.commit('More');
  await project.git(['checkout', '--quiet', '-b', 'other']);
  project.write('same.txt', 'theirs\n');
  await project.commit('Theirs');
  await project.git(['checkout', '--quiet', 'main']);
  project.write('same.txt', 'ours\n');
  await project.commit('Ours');
  await project.git(['merge', 'other']).catch(() => {});
  await project.git(['mv', 'old name.txt', 'new name.txt']);

  // The conflicted file keeps the line `ours` and gains three marker lines and `theirs`, which
  // makes +4. The status below sets neither `staged` nor `unstaged` for it, just `conflicted`.
  expect(await groupsOf(project.path, null)).toMatchObject({
    unstaged: ['same.txt +4 -0'],
    staged: ['new name.txt +0 -0'],
  });
  expect(await diffs.getWorktreeStatus(project.path)).toEqual([
    {
      path: 'new name.txt',
      oldPath: 'old name.txt',
      staged: true,
      unstaged: false,
      untracked: false,
      conflicted: false,
    },
    { path: 'same.txt', staged: false, unstaged: false, untracked: false, conflicted: true },
  ]);
});

test('names are the ones on disk, whether git knows the file or not', async () => {
  const project = await gitProject();
  for (const name of ODD_NAMES) project.write(name, 'old\n');
  // Runs once with the files untracked and once with them staged, and has to give the same names.
  // Every file has one line, so the additions equal the number of files.
  const seen = async () => {
    const { changedFiles, diff, stats } = await diffs.captureWorkingDirectoryDiff(project.path);
    expect(stats).toMatchObject({ additions: ODD_NAMES.length, filesChanged: ODD_NAMES.length });
    expect((await diffs.getWorktreeStatus(project.path)).map(({ path }) => path).sort()).toEqual(ODD_NAMES);
    return { files: changedFiles.sort(), diff };
  };
  const untracked = await seen();
  expect(untracked.files).toEqual(ODD_NAMES);
  for (const name of ODD_NAMES) expect(untracked.diff).toContain(`diff --git a/${name} b/${name}\n`);
  await project.git(['add', '.']);
  expect((await seen()).files).toEqual(ODD_NAMES);
});

test('no link, large, binary or special file finds its way into a diff', async () => {
  const project = await gitProject();
  const secret = join(temporaryFolder(), 'secret.txt');
  writeFileSync(secret, 'password\n');
  symlinkSync(secret, join(project.path, 'link'));
  // Two bytes per repetition and one repetition more than half the limit puts the file just above
  // it.
  project.write('large.log', 'x\n'.repeat(MAX_UNTRACKED_FILE_BYTES / 2 + 1));
  project.write('picture.png', 'PNG\0\n');
  project.write('plain.txt', 'plain\n');
  const files = ['large.log', 'link', 'picture.png', 'plain.txt'];

  const { diff, stats, changedFiles } = await diffs.captureWorkingDirectoryDiff(project.path);
  // Compared as a whole, so a trace of the other three files would fail. The hunk has two rows
  // because the text is split at its newline, which leaves an empty last row.
  expect(diff).toBe(
    [
      'diff --git a/plain.txt b/plain.txt',
      'new file mode 100644',
      'index 0000000..0000000',
      '--- /dev/null',
      '+++ b/plain.txt',
      '@@ -0,0 +1,2 @@',
      '+plain',
      '+',
      '',
    ].join('\n'),
  );
  // All four files count as changed, but lines come from `plain.txt` alone. Its newline-terminated
  // text is 1 addition here and +2 in the groups, which count diff rows.
  expect(stats).toEqual({ additions: 1, deletions: 0, filesChanged: 4 });
  expect(changedFiles).toEqual(files);
  expect(await diffs.getDiffStatsAgainstRef(project.path)).toEqual({ stats, changedFiles });
  expect((await groupsOf(project.path, null)).untracked).toEqual([...files.slice(0, 3), 'plain.txt +2 -0']);
});

test('a capture holds what changed since its start, committed or not', async () => {
  const project = await gitProject();
  const base = await project.git(['rev-parse', 'HEAD']);
  project.write('one.txt', 'one\n');
  const commit = await project.commit('One');
  project.write('README.md', '# Example\n');
  project.write('two.txt', 'two\n');

  // README.md replaces its line, and `one.txt` and `two.txt` bring one each: 3 additions, 1
  // deletion. The end is the working directory and not a commit, so there is no `afterHash`.
  const all = await diffs.captureDiffAgainstRef(project.path, base);
  expect(all).toMatchObject({
    beforeHash: base,
    changedFiles: ['README.md', 'one.txt', 'two.txt'],
    stats: { additions: 3, deletions: 1, filesChanged: 3 },
  });
  expect(all).not.toHaveProperty('afterHash');
  for (const line of ['--- a/README.md', '+one', '+two']) expect(all.diff).toContain(`\n${line}\n`);
  expect(await diffs.getDiffStatsAgainstRef(project.path, base)).toEqual({
    stats: all.stats,
    changedFiles: all.changedFiles,
  });

  expect(await diffs.captureWorkingDirectoryDiff(project.path)).toMatchObject({
    beforeHash: commit,
    changedFiles: ['README.md', 'two.txt'],
  });
  const ofCommit = { changedFiles: ['one.txt'], stats: { additions: 1, deletions: 0, filesChanged: 1 } };
  // Three ways to ask for the same commit: with the end left out, which means HEAD, with both ends
  // given, and by the commit alone.
  for (const capture of [
    await diffs.captureCommitDiff(project.path, base),
    await diffs.captureCommitDiff(project.path, base, commit),
    await diffs.getCommitDiff(project.path, commit),
  ]) {
    expect(capture).toMatchObject({ ...ofCommit, afterHash: commit });
    expect(capture.diff).toContain('\n+one\n');
  }
});

test("a branch is compared with the remote's main branch where there is one", async () => {
  const project = await gitProject({ origin: true });
  project.write('one.txt', 'one\n');
  await project.commit('One');
  project.write('two.txt', 'two\n');
  const committed = await diffs.getCombinedDiff(project.path, 'main');
  expect(committed).toMatchObject({
    changedFiles: ['one.txt'],
    beforeHash: 'origin/main',
    afterHash: 'HEAD',
  });
  // No `trunk` exists on the remote, and the answer then holds the uncommitted `two.txt` instead
  // of the commit.
  expect((await diffs.getCombinedDiff(project.path, 'trunk')).changedFiles).toEqual(['two.txt']);
});

test('what cannot be compared has no changes, and no name acts as an option', async () => {
  const project = await gitProject();
  const unborn = temporaryFolder();
  await project.git(['init', '--quiet'], unborn);
  project.write('new.txt', 'new', unborn);
  const nothing = { diff: '', changedFiles: [], stats: { additions: 0, deletions: 0, filesChanged: 0 } };

  for (const folder of [unborn, temporaryFolder()]) {
    expect(await diffs.captureWorkingDirectoryDiff(folder)).toEqual({ ...nothing, beforeHash: '' });
  }
  // Taken as an option, the first would make git write its diff to a file `x`; the folder listing
  // at the end shows that it did not.
  for (const ref of ['--output=x', 'nowhere', '0'.repeat(40)]) {
    expect(await diffs.captureDiffAgainstRef(project.path, ref)).toEqual({ ...nothing, beforeHash: ref });
    expect(await diffs.captureCommitDiff(project.path, ref, 'HEAD')).toMatchObject(nothing);
    expect(await diffs.getCommitDiff(project.path, ref)).toEqual(nothing);
    expect((await diffs.getDiffStatsAgainstRef(project.path, ref)).changedFiles).toEqual([]);
    // Unlike the diffs, the history passes git's failure on.
    await expect(diffs.getCommitHistory(project.path, 9, ref)).rejects.toThrow('fatal');
  }
  expect(readdirSync(project.path).sort()).toEqual(['.git', 'README.md']);
});

test('a worktree that cannot be read is an error and not one without changes', async () => {
  const gone = join(temporaryFolder(), 'gone');
  await expect(diffs.captureWorkingDirectoryDiff(gone)).rejects.toThrow('is gone');
  await expect(diffs.getDiffStatsAgainstRef(gone)).rejects.toThrow('is gone');
  mkdirSync(gone);
  await expect(diffs.getDiffStatsAgainstRef(gone)).rejects.toThrow('not a git repository');
  await expect(diffs.getDiffGroups(gone, null)).rejects.toThrow('Command failed');
});

test('the work on one task is what the commits say that name it', async () => {
  const project = await gitProject();
  const base = await project.git(['rev-parse', 'HEAD']);
  // `TASK-10` begins with the wanted name and must not match, while a mention in the body of a
  // message is enough.
  for (const [file, message] of [
    ['a.txt', 'TASK-1: begin'],
    ['b.txt', 'TASK-10: something else'],
    ['c.txt', 'Finish the login\n\nPart of TASK-1.'],
  ] as const) {
    project.write(file, 'one\n');
    await project.commit(message);
  }
  const { diff, stats, changedFiles } = await diffs.getDiffOfTask(project.path, base, 'TASK-1');
  expect(changedFiles).toEqual(['a.txt', 'c.txt']);
  expect(stats).toEqual({ additions: 2, deletions: 0, filesChanged: 2 });
  expect(diff).not.toContain('b.txt');
});

test("the history is the branch's own, newest first", async () => {
  const project = await gitProject();
  await project.git(['checkout', '--quiet', '-b', 'fix']);
  expect(await diffs.getCommitHistory(project.path, 50, 'main')).toEqual([]);
  for (const name of ['one', 'two', 'three']) {
    project.write(`${name}.txt`, `${name}\n`);
    await project.commit(`Add ${name}\n\nWith details.`);
  }
  // The limit of 2 drops the oldest of three commits, and `message` holds the subject line without
  // the details.
  const history = await diffs.getCommitHistory(project.path, 2, 'main');
  expect(history.map(({ message }) => message)).toEqual(['Add three', 'Add two']);
  expect(history[0]).toMatchObject({
    hash: await project.git(['rev-parse', 'HEAD']),
    stats: { additions: 1, deletions: 0, filesChanged: 1 },
  });
});

// The parts of a summary are optional and come in singular or plural; a missing one counts as 0.
// The second row has a file line in front, whose numbers must not be added.
test.each([
  ['3 files changed, 45 insertions(+), 12 deletions(-)', 3, 45, 12],
  [' a.txt | 1 +\n 1 file changed, 1 insertion(+)\n', 1, 1, 0],
  [' 2 files changed, 1 deletion(-)', 2, 0, 1],
  ['', 0, 0, 0],
])('the summary %j is read', (summary, filesChanged, additions, deletions) => {
  expect(parseDiffStats(summary)).toEqual({ filesChanged, additions, deletions });
});

// Git prints dashes instead of counts for a binary file. A rename keeps git's brace notation here,
// as the parser does not resolve it to the new name.
test('binary files count as changed, without lines', () => {
  expect(parseNumstat('2\t1\ta.txt\n-\t-\tb.png\n0\t0\t{old => new}/c.txt\n')).toEqual({
    additions: 2,
    deletions: 1,
    files: ['a.txt', 'b.png', '{old => new}/c.txt'],
  });
});
