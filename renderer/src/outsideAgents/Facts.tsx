import type { VerifyFact } from '../../../shared/types/persistentAgents';
import { Ago } from '../components/basics/Ago';
import { Line } from '../components/basics/Line';

const MARKS = { done: 'done', waiting: 'wait', failed: 'block' } as const;
const LABELS = { done: 'Done', waiting: 'To come', failed: 'Failed' } as const;

/** The steps by which an agent comes in, and which of them it has done. */
export function Facts({ facts }: { facts: readonly VerifyFact[] }) {
  return facts.map(({ key, label, status, at, subject }) => (
    <Line
      key={key}
      mark={MARKS[status]}
      label={LABELS[status]}
      meta={at ? <Ago then={Date.parse(at)} /> : undefined}
    >
      {label}
      {subject && ` (${[subject.name, subject.host].filter(Boolean).join(', ')})`}
    </Line>
  ));
}
