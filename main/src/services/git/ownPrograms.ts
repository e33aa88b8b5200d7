/**
 * Programs that a repository names in its own settings, for git to start when it looks at files. A clone brings none,
 * a folder that was copied may.
 */
import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isFolderTrusted } from '../../orchestrator/permissionRules';
import { runGit } from '../../utils/commandRunner';
import type { Environment } from '../../utils/spawnMarker';
import { GIT_ENV, gitEnvWith } from './gitEnv';
import { checkoutOf, gitFoldersAt, gitFoldersOf, textOf } from './gitFolders';

/** Whether a command of git may start something that the repository has chosen. */
export function namesOwnPrograms(directory: string): boolean {
  const programs = '^core\\.fsmonitor$|^(filter|diff)\\..*\\.(clean|smudge|process|textconv|command)$';
  return (
    ownSettings(directory, programs).some(([, value]) => !/^(true|false|)$/i.test(value)) ||
    (mayFetch(gitFoldersOf(directory)) && fetchesWithOwnPrograms(directory))
  );
}

/**
 * For every command. Git fetches what a partial clone lacks in the middle of any of them, with programs that its
 * settings name. Until the user trusts such a project, it has to do without.
 */
export function gitEnvIn(directory: string, settings: Record<string, string> = {}): Environment {
  if (!mayFetch(gitFoldersOf(directory)) || isFolderTrusted(directory)) {
    return Object.keys(settings).length > 0 ? gitEnvWith(settings) : GIT_ENV;
  }
  // After a fetch git tidies up, and that starts hooks.
  const env = gitEnvWith({ ...settings, 'gc.auto': '0', 'maintenance.auto': 'false' });
  return fetchesWithOwnPrograms(directory) ? { ...env, ...NO_FETCH } : env;
}

const FETCH_PROGRAMS =
  '^core\\.(sshcommand|gitproxy|askpass|alternaterefscommand)$|^credential\\.(.*\\.)?helper$|' +
  '^remote\\..*\\.(uploadpack|vcs)$|^protocol\\.(.*\\.)?allow$';

function fetchesWithOwnPrograms(directory: string): boolean {
  return ownSettings(directory, FETCH_PROGRAMS).length > 0;
}

/**
 * For reads that compare files with what git has stored. Until the user trusts the project, its filters do not run, and
 * what they would have changed shows as it is. Trust ends at the repositories inside it: an agent can make one, and git
 * looks into it. There, the project's own filters of the same names run, or none.
 */
export function readingEnv(directory: string): Environment {
  return envFor(directory, isFolderTrusted(directory));
}

/** For a commit, which needs the project's own filters whether it is trusted or not. */
export function committingEnv(directory: string): Environment {
  return envFor(directory, true);
}

function envFor(directory: string, runsOwnFilters: boolean): Environment {
  const programs = '^filter\\..*\\.(clean|process)$';
  const repositories = innerRepositories(directory);
  const foreign = [
    ...(runsOwnFilters ? [] : ownSettings(directory, programs)),
    ...repositories.flatMap((root) => settingsOf(root, gitFoldersAt(root), programs)),
  ];
  const instead = foreign.flatMap(([name]) => {
    const program = runsOwnFilters ? settingOf(directory, name) : '';
    if (program) return [[name, program]];
    const filter = name.slice(0, name.lastIndexOf('.'));
    // An empty `process` turns off the project's own `clean` too. Git then has to refuse, not to store files unfiltered.
    const isNeeded = runsOwnFilters && settingOf(directory, `${filter}.clean`) !== '';
    return [
      [name, ''],
      [`${filter}.required`, String(isNeeded)],
    ];
  });
  const env = gitEnvIn(directory, Object.fromEntries(instead));
  return repositories.some((root) => mayFetch(gitFoldersAt(root))) ? { ...env, ...NO_FETCH } : env;
}

const NO_FETCH: Environment = { GIT_ALLOW_PROTOCOL: '' };

/** Whether it is a partial clone, as far as a look at the text of its settings tells. */
function mayFetch(folders: string[]): boolean {
  const files = settingsFilesOf(folders);
  return files.some((file) => /promisor|partialclone|include/i.test(textOf(file) ?? ''));
}

type Setting = [name: string, value: string];

/** Those of its submodules too, since git looks into them as well. */
function ownSettings(directory: string, pattern: string): Setting[] {
  return settingsOf(directory, gitFoldersOf(directory), pattern);
}

function settingsOf(directory: string, folders: string[], pattern: string): Setting[] {
  return settingsFilesOf(folders).flatMap((file) => settingsIn(directory, file, pattern));
}

function settingsFilesOf(folders: string[]): string[] {
  return folders.flatMap((folder) => [
    join(folder, 'config'),
    join(folder, 'config.worktree'),
    ...submoduleSettings(join(folder, 'modules')),
  ]);
}

function submoduleSettings(folder: string): string[] {
  return foldersIn(folder).flatMap((name) => {
    const place = join(folder, name);
    // The name of a submodule may hold slashes.
    return textOf(join(place, 'HEAD')) === undefined
      ? submoduleSettings(place)
      : [join(place, 'config'), ...submoduleSettings(join(place, 'modules'))];
  });
}

/** Where each repository stands that the index names, and those inside them. */
function innerRepositories(directory: string): string[] {
  const seen = new Set<string>();
  const inside = (links: string[], files: string): string[] =>
    links.flatMap((path) => {
      const place = realPathOf(join(files, path));
      if (place === undefined || seen.has(place)) return [];
      seen.add(place);
      const deeper = linksIn(place, () => ({ ...GIT_ENV, ...NO_FETCH }));
      // Its settings can put its files elsewhere.
      return [place, ...(deeper.length > 0 ? inside(deeper, filesOf(place)) : [])];
    });
  const root = checkoutOf(directory);
  if (root === undefined) return [];
  const links = linksIn(root, () => gitEnvIn(directory));
  return inside(links, root);
}

function filesOf(place: string): string {
  return answerOf(place, ['rev-parse', '--show-toplevel'], { GIT_DIR: '.git' }) || place;
}

const knownLinks = new Map<string, { version: string; links: string[] }>();

/** Where the index has a repository instead of a file. Looked up once for every change of the index. */
function linksIn(root: string, env: () => Environment): string[] {
  const [folder = ''] = gitFoldersAt(root);
  const index = join(folder, 'index');
  const version = versionOf(index);
  if (version === undefined) return [];
  const known = knownLinks.get(index);
  if (known?.version === version) return known.links;
  const links = mayHaveLinks(index) ? askForLinks(root, folder, env()) : [];
  knownLinks.set(index, { version, links });
  return links;
}

function versionOf(file: string): string | undefined {
  try {
    const stats = statSync(file, { bigint: true });
    return stats.isFile() ? [stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join() : undefined;
  } catch {
    return undefined;
  }
}

/** Spares most repositories the question to git: the mode of such an entry, or a second file with more entries. */
function mayHaveLinks(index: string): boolean {
  try {
    const bytes = readFileSync(index);
    return bytes.includes(Buffer.from([0, 0, 0xe0, 0])) || bytes.includes('link\0');
  } catch {
    return true; // git will say what is wrong
  }
}

function askForLinks(root: string, folder: string, env: Environment): string[] {
  const question = [`--git-dir=${folder}`, '--work-tree=.', 'ls-files', '--stage', '-z'];
  const entries = runGit(root, question, { env }).split('\0');
  return entries.flatMap((entry) =>
    entry.startsWith('160000 ') ? entry.slice(entry.indexOf('\t') + 1) : [],
  );
}

function settingOf(directory: string, name: string): string {
  return answerOf(directory, ['config', '--get', name]);
}

/** Empty where git has none. */
function answerOf(directory: string, question: string[], env: Environment = {}): string {
  try {
    return runGit(directory, question, { env: { ...GIT_ENV, ...env } }).replace(/\n$/, '');
  } catch {
    return '';
  }
}

const MAY_NAME_PROGRAMS =
  /\[\s*(filter|diff|include|credential|protocol)|fsmonitor|command|gitproxy|askpass|uploadpack|vcs/i;

/** Few repositories have any of ours, so git is rarely asked. */
function settingsIn(directory: string, file: string, pattern: string): Setting[] {
  const text = textOf(file);
  if (text === undefined || !MAY_NAME_PROGRAMS.test(text)) return [];
  const question = ['config', '--file', file, '--includes', '--null', '--get-regexp', pattern];
  try {
    const entries = runGit(directory, question, { env: GIT_ENV }).split('\0').filter(Boolean);
    return entries.map((entry) => {
      const [name = '', ...value] = entry.split('\n');
      return [name, value.join('\n')];
    });
  } catch {
    return []; // none of them
  }
}

function realPathOf(folder: string): string | undefined {
  try {
    return realpathSync(folder);
  } catch {
    return undefined;
  }
}

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? entry.name : [],
    );
  } catch {
    return []; // most repositories have no submodules
  }
}
