import type { Session } from '../../../../shared/types/session';
import type { GitWriteAnswer } from '../../../../shared/types/sessionGit';
import { reasonOf, refusalOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { queryClient } from '../../data/queryClient';
import { Records } from '../../data/store';
import { showToast } from '../../overlays/toastMessages';
import { landingTargetQuery, readChangesAgain } from '../diff/changeQueries';
import { type Stop, stopFor } from './stops';

export type Landing =
  | { kind: 'landing' }
  | { kind: 'stopped'; stop: Stop; since: number; plan: LandingPlan }
  | { kind: 'landed'; at: number };

/** What became of each session's last landing, until somebody goes on from there. */
export const landings = new Records<Landing>();

interface LandingPlan {
  /** The branch that receives the work. */
  target: string;
  /** Of the one commit, or of what is not committed yet. */
  message: string;
  hasUncommittedFiles: boolean;
  keepsCommits: boolean;
}

export async function land(session: Session, plan: LandingPlan): Promise<void> {
  const { id, name } = session;
  if (landings.get(id)?.kind === 'landing') return;
  landings.set(id, { kind: 'landing' });
  const { failure, hasCommitted } = await tryToLand(id, plan);
  const stop = failure && stopFor(failure, plan.target, hasCommitted);
  if (stop) {
    const rest = { ...plan, hasUncommittedFiles: plan.hasUncommittedFiles && !hasCommitted };
    landings.set(id, { kind: 'stopped', stop, since: Date.now(), plan: rest });
    await queryClient.invalidateQueries(landingTargetQuery(session)); // the project may have another one by now
  } else {
    await readChangesAgain(session); // until then the page would offer to land it again
    landings.set(id, { kind: 'landed', at: Date.now() });
    showToast({ text: `“${name}” is on ${plan.target}.` });
  }
}

async function tryToLand(
  sessionId: string,
  { target, message, hasUncommittedFiles, keepsCommits }: LandingPlan,
) {
  const { sessionGit } = mainProcess;
  const withMessage = { sessionId, commitMessage: message };
  let hasCommitted = false;
  try {
    if (hasUncommittedFiles) {
      await sessionGit.commit.mutate(withMessage);
      hasCommitted = true;
    }
    await (keepsCommits
      ? sessionGit.rebaseToMain.mutate({ sessionId, target })
      : sessionGit.squashAndRebaseToMain.mutate({ ...withMessage, target }));
    return { hasCommitted };
  } catch (error) {
    return { failure: refusalOf<GitWriteAnswer>(error) ?? { error: reasonOf(error) }, hasCommitted };
  }
}
