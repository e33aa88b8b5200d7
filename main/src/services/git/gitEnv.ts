import type { Environment } from '../../utils/spawnMarker';

/** What the user's own configuration could say, and what we count on instead. */
const SETTINGS = {
  'color.ui': 'false',
  'color.branch': 'false', // wins over color.ui where it is set
  'color.diff': 'false',
  'column.ui': 'never',
  'column.branch': 'never',
  'core.quotePath': 'false',
  'commit.cleanup': 'verbatim', // a line of a message may begin with "#"
  'diff.noprefix': 'false',
  'diff.mnemonicPrefix': 'false',
  'diff.srcPrefix': 'a/',
  'diff.dstPrefix': 'b/',
  'log.showSignature': 'false',
  'status.showUntrackedFiles': 'normal',
  // A repository can name a program here, for every command that looks at files.
  'core.fsmonitor': 'false',
  // Git would write the index for it, in the middle of an agent's own `git add`.
  'diff.autoRefreshIndex': 'false',
  // A folder of a clone can look like a repository, whose settings would name programs for git to run.
  'safe.bareRepository': 'explicit',
};

/**
 * For every git command whose output or error text is read. It also keeps a read from taking the index lock,
 * which would make an agent's own `git add` fail, and lets nothing wait for a password that nobody sees.
 *
 * A command that prints a diff needs `--no-ext-diff` and `--no-textconv` as well: no setting turns these programs off.
 * One that looks into files runs with `readingEnv`.
 */
export const GIT_ENV: Environment = gitEnvWith({});

export function gitEnvWith(more: Record<string, string>): Environment {
  return {
    GIT_OPTIONAL_LOCKS: '0',
    GIT_TERMINAL_PROMPT: '0',
    ...settingsInEnvironment({ ...SETTINGS, ...more }),
  };
}

/** Git reads numbered settings from the environment. Those that the user gave it there stay. */
function settingsInEnvironment(settings: Record<string, string>): Environment {
  const given = Number(process.env.GIT_CONFIG_COUNT) || 0;
  const entries = Object.entries(settings);
  const env: Environment = { GIT_CONFIG_COUNT: String(given + entries.length) };
  entries.forEach(([key, value], position) => {
    env[`GIT_CONFIG_KEY_${given + position}`] = key;
    env[`GIT_CONFIG_VALUE_${given + position}`] = value;
  });
  return env;
}
