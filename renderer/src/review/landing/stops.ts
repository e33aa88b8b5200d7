import type { GitWriteAnswer } from '../../../../shared/types/sessionGit';
import { capitalised } from '../../components/words';
import type { Refused } from '../../data/openAnswer';

/** Why a landing stopped, and what the person can do then. */
export interface Stop {
  title: string;
  about: string;
  /** What git said, word for word. */
  details?: string;
  /** The files that both sides changed. */
  files: readonly string[];
}

type Failure = Pick<Refused<GitWriteAnswer>, 'error' | 'reason' | 'gitError'>;

/** Nothing stopped it when the target holds everything already, since another window may have been faster. */
export function stopFor(failure: Failure, target: string, hasCommitted: boolean): Stop | undefined {
  const { conflictedFiles: files = [], output: details } = failure.gitError ?? {};
  const kept = hasCommitted
    ? `What you had changed is committed on the branch, and ${target} is as it was.`
    : `Your branch and ${target} are as they were.`;
  switch (failure.reason) {
    case 'conflict': {
      const title = `${capitalised(target)} changed the same lines`;
      return { title, about: `${differing(files)} ${kept}`, details, files };
    }
    case 'agent_at_work': {
      const title = 'An agent is still at work';
      const about = `Stop it first, or wait until it is done. ${kept}`;
      return { title, about, files };
    }
    case 'nothing_to_land':
      return undefined;
    case 'other_branch': {
      const title = `The project is not on ${target} any more`;
      const about = `Check ${target} out there, then try again. ${kept}`;
      return { title, about, details, files };
    }
    case 'files_in_the_way': {
      const title = 'Your own changes are in the way';
      const about = `The project has changes in these files that are not committed. ${kept}`;
      return { title, about, details, files };
    }
    case 'still_landing': {
      const title = 'An earlier landing is still under way';
      return { title, about: 'Try again when git is done.', details, files };
    }
    case 'half_done': {
      const title = 'The landing stopped half way';
      const about =
        'Some files are new already. Trying again first puts them back, and so does the next start.';
      return { title, about, details, files };
    }
    case undefined: {
      const title = 'The landing stopped';
      return { title, about: kept, details: details ?? failure.error, files };
    }
  }
}

/** Our own words come first: an agent's terminal would run a branch that is called "!rm" as a command. */
export function requestToMerge(target: string, files: readonly string[]): string {
  return (
    `The branch ${target} has changed the same lines as you in ${files.join(', ')}. Rebase yours onto ${target}, ` +
    'keep what both sides meant, and check that everything still works.'
  );
}

const COUNTS = ['No', 'One', 'Two', 'Three', 'Four'];
const NAMED = 4;

/** "Two files differ: sender.ts and clock.ts." */
function differing(files: readonly string[]): string {
  const names = files.map((path) => path.slice(path.lastIndexOf('/') + 1));
  const count = `${COUNTS[names.length] ?? names.length} ${names.length === 1 ? 'file differs' : 'files differ'}`;
  return `${count}: ${listed(names)}.`;
}

export function listed(names: readonly string[]): string {
  const shown =
    names.length > NAMED ? [...names.slice(0, NAMED - 1), `${names.length - NAMED + 1} more`] : names;
  return new Intl.ListFormat('en-GB').format(shown);
}
