/*
 * Lists the pairs of a tracker's issue and a thing that is here already, and lets the person say
 * whether the two are the same. It keeps no state: the decision goes up through onDecide and comes
 * back in the pairs.
 */
import { ArrowLeftRight } from 'lucide-react';
import { Segments } from '../../components/basics/Segments';
import type { Pair } from './arriving';

interface PairsStepProps {
  name: string;
  pairs: readonly Pair[];
  /**
   * Calling a pair the same can change another row: decide takes the issue away from the pair that
   * had it before.
   */
  onDecide: (pair: Pair, isSame: boolean) => void;
}

export function PairsStep({ name, pairs, onDecide }: PairsStepProps) {
  return (
    <table className="tbl pairs">
      <thead>
        <tr>
          <th>In {name}</th>
          <th>
            <span className="unseen">Are they the same</span>
          </th>
          <th>Here</th>
          <th>
            <span className="unseen">How alike</span>
          </th>
          <th>
            <span className="unseen">Decision</span>
          </th>
        </tr>
      </thead>
      <tbody>
        {pairs.map((pair) => {
          const { row, issue, isSame } = pair;
          // Sets aside upper and lower case alone: 'Fix Login' equals 'fix login', but one more
          // blank makes it 'nearly'. This is a hint for the eye and does not touch isSame.
          const isEqual = row.title.toLowerCase() === issue.title.toLowerCase();
          return (
            <tr key={row.entityId}>
              <td className="cut" title={issue.title}>
                {issue.title}
              </td>
              <td>
                <ArrowLeftRight aria-hidden className="dim" />
              </td>
              <td className="cut" title={row.title}>
                {row.title}
              </td>
              <td className="dim">{isEqual ? 'same title' : 'nearly'}</td>
              <td>
                <Segments
                  label={`${row.ref} and ${issue.identifier}`}
                  options={[
                    { id: 'same', label: 'Same' },
                    { id: 'two', label: 'Two things' },
                  ]}
                  value={isSame ? 'same' : 'two'}
                  onChange={(id) => onDecide(pair, id === 'same')}
                />
              </td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
