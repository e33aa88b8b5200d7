import { runGit } from '../../utils/commandRunner';

const NAME = 'Halvoran Demo';
const EMAIL = 'demo@halvoran.invalid';

/** Nothing of the user's own: neither their name, nor a signature, nor hooks that ask for tools we do not have. */
const SETTINGS = ['-c', 'commit.gpgsign=false', '-c', 'core.hooksPath=/dev/null'];
const IDENTITY = {
  GIT_AUTHOR_NAME: NAME,
  GIT_AUTHOR_EMAIL: EMAIL,
  GIT_COMMITTER_NAME: NAME,
  GIT_COMMITTER_EMAIL: EMAIL,
};

/** Stages everything and commits it. Fails when there is nothing to commit. */
export function demoCommit(worktreePath: string, message: string): void {
  runGit(worktreePath, ['add', '-A']);
  runGit(worktreePath, [...SETTINGS, 'commit', '-m', message], { env: IDENTITY });
}
