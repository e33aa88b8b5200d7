import type { GitStatus } from '../../../../shared/types/gitDiff';
import type { ReviewItem } from '../../../../shared/types/reviews';
import type { LandingCheck } from '../../components/diff/LandingPanel';
import { counted } from '../../components/words';
import type { Changes } from '../diff/changes';
import { listed } from './stops';

/** What can be said before a landing. The parts that are not known yet are absent. */
export interface Standing {
  agent: string;
  isAtWork: boolean;
  /** It goes on once the person has answered. */
  isAsking: boolean;
  target: string;
  changes?: Pick<Changes, 'uncommitted' | 'conflicted'>;
  status?: Pick<GitStatus, 'behind'>;
  /** The session's commits that the target lacks. */
  commitCount?: number;
  /** Notes that the agent has not got yet. */
  unsentNoteCount: number;
  findings: readonly Pick<ReviewItem, 'title'>[];
  /** A workflow that waits for a person in the middle of its steps. */
  waitingStep?: { number: number; count: number };
  /** A workflow has finished here, and nobody has said yet that its work counts. */
  hasUnstampedWork: boolean;
  /** What agents have left running. It stays where it is, and works on with the files. */
  backgroundCommands: readonly string[];
}

export function checksBeforeLanding(standing: Standing): LandingCheck[] {
  const {
    agent,
    isAtWork,
    isAsking,
    target,
    changes,
    status,
    commitCount = 0,
    unsentNoteCount,
    findings,
    waitingStep,
    backgroundCommands,
  } = standing;
  const { uncommitted = [], conflicted = [] } = changes ?? {};
  const behind = status?.behind ?? 0;
  const checks: (LandingCheck | false)[] = [
    isAtWork &&
      (isAsking
        ? { mark: 'pause', text: `${agent} waits for your answer` }
        : { mark: 'run', text: `${agent} is still at work` }),
    conflicted.length > 0 && { mark: 'block', text: `Conflicts to settle in ${listed(conflicted)}` },
    findings.length > 0 && {
      mark: 'block',
      label: 'Open',
      text: `${counted(findings.length, 'finding')}: ${findings.map(({ title }) => title).join(', ')}`,
    },
    unsentNoteCount > 0 && {
      mark: 'wait',
      label: 'To do',
      text: `${counted(unsentNoteCount, 'note')} not sent to ${agent}`,
    },
    uncommitted.length > 0 && {
      mark: 'wait',
      label: 'To do',
      text: `${counted(uncommitted.length, 'file')} not committed`,
    },
    commitCount > 0 && { mark: 'done', text: `${counted(commitCount, 'commit')} on the branch` },
    waitingStep !== undefined && {
      mark: 'wait',
      label: 'Good to know',
      text: `Step ${waitingStep.number} of ${waitingStep.count} waits for you. Landing ends the run.`,
    },
    backgroundCommands.length > 0 && {
      mark: 'idle',
      label: 'Good to know',
      text: `Still running: ${backgroundCommands.join(', ')}`,
    },
    behind > 0 && {
      mark: 'idle',
      label: 'Good to know',
      text: `${target} is ${counted(behind, 'commit')} ahead`,
    },
  ];
  return checks.filter((check) => check !== false);
}

/** Not before the branch is known. */
export const hasNothingToLand = ({ changes, commitCount }: Standing): boolean =>
  changes?.uncommitted.length === 0 && commitCount === 0;

/** Why it cannot land now. */
export function obstacleToLanding(
  standing: Standing,
  message: string,
  needsMessage: boolean,
): string | undefined {
  const { agent, isAtWork, isAsking, target, changes, commitCount } = standing;
  if (!changes || commitCount === undefined) return 'The branch is still being read.';
  // Git puts the branch on top of the target, and what an agent writes at that moment would be gone.
  if (isAtWork && isAsking) return `${agent} waits for your answer. Give it, or stop the agent first.`;
  if (isAtWork) return `${agent} is still at work. Stop it first, or wait until it is done.`;
  if (changes.conflicted.length > 0) return 'Settle the conflicts first.';
  if (hasNothingToLand(standing)) return `There is nothing that ${target} lacks.`;
  return needsMessage && !message.trim() ? 'The commit needs a message.' : undefined;
}

/** What the one commit says unless the person words it. */
export function suggestedMessage(sessionName: string, subjects: readonly string[]): string {
  if (subjects.length === 1) return subjects[0]!;
  if (subjects.length === 0) return sessionName;
  return [sessionName, '', ...subjects.toReversed().map((subject) => `- ${subject}`)].join('\n');
}
