/*
 * Lets somebody approve or turn down each idea of a gate and sends all verdicts in one go. They
 * are collected in local state and reach settleItem only on the button, so leaving the item before
 * that loses them.
 */
import { useState } from 'react';
import type { ReviewItem, VerdictMap } from '../../../shared/types/reviews';
import { Button } from '../components/basics/Button';
import { Segments } from '../components/basics/Segments';
import { attempt } from '../overlays/toastMessages';
import { settleItem } from './asks/answering';
import { refsToJudge } from './asks/gateAsk';

/** For a gate about several ideas, of which one may want only some. */
export function JudgeEach({ item }: { item: ReviewItem }) {
  const refs = refsToJudge(item);
  const [verdicts, setVerdicts] = useState<VerdictMap>({});
  // A ref without an entry is still open. With three refs and one verdict, the button is blocked
  // with “2 still without an answer.”, so settleItem gets a verdict for every ref.
  const open = refs.filter((ref) => !verdicts[ref]).length;
  return (
    <section>
      <h2 className="h4">One by one</h2>
      {refs.map((ref) => (
        <div key={ref} className="lp">
          <span>{ref}</span>
          <Segments
            label={ref}
            options={[
              { id: 'approve', label: 'Approve' },
              { id: 'deny', label: 'Turn down' },
            ]}
            value={verdicts[ref] ?? null}
            onChange={(verdict) => setVerdicts({ ...verdicts, [ref]: verdict })}
          />
        </div>
      ))}
      <Button
        disabledBecause={open > 0 ? `${open} still without an answer.` : undefined}
        onClick={() => attempt(() => settleItem(item, { verdicts }))}
      >
        Send these answers
      </Button>
    </section>
  );
}
