/**
 * Programs that a repository names in its own settings, for git to start when it looks at files. A clone brings none,
 * a folder that was copied may.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isFolderTrusted } from '../../orchestrator/permissionRules';
import { runGit } from '../../utils/commandRunner';
import type { Environment } from '../../utils/spawnMarker';
import { GIT_ENV, gitEnvWith } from './gitEnv';

/** Whether a command of git may start something that the repository has chosen. */
export function namesOwnPrograms(directory: string): boolean {
  const programs = '^core\\.fsmonitor$|^(filter|diff)\\..*\\.(clean|smudge|process|textconv|command)$';
  return ownSettings(directory, programs).some(([, value]) => !/^(true|false|)$/i.test(value));
}

/**
 * For reads that compare files with what git has stored. Until the user trusts the project, its filters do not run, and
 * what they would have changed shows as it is.
 */
export function readingEnv(directory: string): Environment {
  if (isFolderTrusted(directory)) return GIT_ENV;
  const off = ownSettings(directory, '^filter\\..*\\.(clean|process)$').flatMap(([name]) => {
    const filter = name.slice(0, name.lastIndexOf('.'));
    return [
      [`${filter}.clean`, ''],
      [`${filter}.process`, ''],
      [`${filter}.required`, 'false'],
    ];
  });
  return off.length > 0 ? gitEnvWith(Object.fromEntries(off)) : GIT_ENV;
}

type Setting = [name: string, value: string];

/** Those of its submodules too, since git looks into them as well. */
function ownSettings(directory: string, pattern: string): Setting[] {
  return gitFoldersOf(directory)
    .flatMap((folder) => [
      join(folder, 'config'),
      join(folder, 'config.worktree'),
      ...submoduleSettings(join(folder, 'modules')),
    ])
    .flatMap((file) => settingsIn(directory, file, pattern));
}

/** The folder that git keeps for a checkout, and for a worktree also the one that it shares with the others. */
function gitFoldersOf(directory: string): string[] {
  const place = join(directory, '.git');
  const link = textOf(place)?.match(/^gitdir: (.*)/)?.[1];
  if (link !== undefined) {
    const folder = resolve(directory, link);
    const shared = textOf(join(folder, 'commondir'))?.trim();
    return shared === undefined ? [folder] : [folder, resolve(folder, shared)];
  }
  if (textOf(join(place, 'HEAD')) !== undefined) return [place];
  const parent = dirname(directory);
  return parent === directory ? [] : gitFoldersOf(parent);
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

/** Few repositories have any of ours, so git is rarely asked. */
function settingsIn(directory: string, file: string, pattern: string): Setting[] {
  const text = textOf(file);
  if (text === undefined || !/\[\s*(filter|diff|include)|fsmonitor/i.test(text)) return [];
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

function textOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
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
