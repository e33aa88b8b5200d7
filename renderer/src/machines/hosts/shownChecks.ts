import type { HostView, PreflightCheck, PreflightCheckId } from '../../../../shared/types/hosts';
import type { MarkKind } from '../../components/basics/Mark';

export interface ChecksUnderWay {
  checks: readonly PreflightCheck[];
  isDone: boolean;
}

interface Column {
  name: string;
  ids: readonly PreflightCheckId[];
}

/** What the person wants to know of a machine, from left to right. */
export const COLUMNS: readonly Column[] = [
  { name: 'Reached', ids: ['ssh-reachable'] },
  { name: 'System', ids: ['arch', 'os-version'] },
  { name: 'git', ids: ['git'] },
  { name: 'Node 22', ids: ['node22'] },
  { name: 'Claude key', ids: ['claude-auth'] },
  { name: 'Stays awake', ids: ['sleep-settings'] },
  { name: 'Folder', ids: ['repo-root-tcc'] },
  { name: 'Disk', ids: ['disk-free'] },
];

/** The rows of the check that runs, or of the last one. What was known of a machine stays while it is off. */
export function shownChecks(host: HostView, underWay: ChecksUnderWay | undefined): readonly PreflightCheck[] {
  if (underWay && !underWay.isDone) return underWay.checks;
  const known = host.preflight?.results ?? [];
  if (host.lifecycleState !== 'unreachable') return known;
  const reached = underWay?.checks.find(({ id }) => id === 'ssh-reachable') ?? {
    id: 'ssh-reachable',
    label: 'Reached',
    status: 'fail',
    detail: host.lastAttempt?.summary ?? 'Not reachable',
    tierImpact: 'blocks-cli',
    durationMs: 0,
  };
  return [reached, ...known.filter(({ id }) => id !== 'ssh-reachable')];
}

export interface Verdict {
  mark: MarkKind;
  words: string;
  detail: string;
}

/** From bad to good: of several checks the worst one counts. */
const VERDICTS: Record<PreflightCheck['status'], Omit<Verdict, 'detail'>> = {
  fail: { mark: 'fail', words: 'no' },
  warn: { mark: 'block', words: 'to do' },
  skipped: { mark: 'idle', words: 'not known' },
  pass: { mark: 'done', words: 'fine' },
};

/** Undefined while nothing is known. */
export function judge({ ids }: Column, checks: readonly PreflightCheck[]): Verdict | undefined {
  const found = checks.filter(({ id }) => ids.includes(id));
  const order = Object.keys(VERDICTS);
  const [worst] = found.toSorted((a, b) => order.indexOf(a.status) - order.indexOf(b.status));
  if (!worst || found.length < ids.length) return undefined;
  return { ...VERDICTS[worst.status], detail: found.map(({ detail }) => detail).join(', ') };
}

/** What stands in the way first. */
export function firstToMend(checks: readonly PreflightCheck[]): PreflightCheck | undefined {
  return checks.find(({ status }) => status === 'fail') ?? checks.find(({ status }) => status === 'warn');
}
