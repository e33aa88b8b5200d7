/*
 * Draws the inner steps of a fan-out as a row of buttons, with arcs between them. Each step is
 * known by an address of outer and inner id, and that address decides whether it is open, which
 * refusal it shows and what a click hands to `onOpen`. Which step is open is kept by the caller.
 */
import type { CSSProperties } from 'react';
import type { FanOutSpec, WorkflowStep } from '../../../../shared/types/workflows';
import { Mark } from '../../components/basics/Mark';
import { classes } from '../../components/classes';
import { effortInWords } from '../../sessions/agentChoices';
import { isSameStep } from '../definition/edits';
import { workerInWords, workerOf } from '../definition/worker';
import { arcsOf } from './arcs';
import type { RouteProps } from './Route';

interface LineProps extends Pick<RouteProps, 'definition' | 'agents' | 'refusals' | 'open' | 'onOpen'> {
  step: WorkflowStep;
  line: FanOutSpec;
  gridRow: number;
}

/** What every item of a step goes through, from left to right. */
export function Line({
  step,
  line: { over, inner },
  gridRow,
  definition,
  agents,
  refusals,
  open,
  onOpen,
}: LineProps) {
  // `from` and `to` count from 0, grid lines from 1, and the end line is not covered. An arc from
  // 3 to 1 gets `2 / 5`, which is columns 2 to 4, with a span of 3.
  const arcs = arcsOf(inner);
  // The leading 0 keeps the depth at 0 when there are no arcs; `Math.max` of nothing would be
  // -Infinity.
  const sizes = { '--count': inner.length, '--depths': Math.max(0, ...arcs.map(({ depth }) => depth)) };
  return (
    <li className="each" style={{ gridRow, ...sizes } as CSSProperties}>
      <p className="dim">{over === 'tasks' ? 'Every task' : `Each of the ${over}`} walks this line</p>
      <ol className="line-of-steps">
        {inner.map(({ id, name = id, agent, optional }, index) => {
          const address = { stepId: step.id, innerId: id };
          const isOpen = isSameStep(open, address);
          // Settings belong to the agent, so two steps with the same agent show the same worker.
          const worker = workerOf(definition, agent, agents);
          // Only the first refusal of a step is shown. An absent name falls back to the id, while
          // an empty one stays empty and reads "Without a name".
          const refusal = refusals.find((one) => isSameStep(one.address, address));
          return (
            <li
              key={id}
              className={classes('stop-of-line', optional && 'may')}
              style={{ gridColumn: index + 1 }}
            >
              <button
                type="button"
                className={classes(isOpen && 'on')}
                aria-current={isOpen || undefined}
                onClick={() => onOpen(address)}
              >
                <i className="dot" />
                <b>
                  {name || 'Without a name'} {refusal && <Mark kind="block" label={refusal.sentence} />}
                </b>
                <span>{workerInWords(worker)}</span>
                <span>{optional ? 'may be skipped' : worker.effort && effortInWords(worker.effort)}</span>
              </button>
            </li>
          );
        })}
        {arcs.map(({ from, to, depth }) => (
          <li
            key={`${from} ${to}`}
            aria-hidden
            className="arc"
            style={
              {
                gridColumn: `${to + 1} / ${from + 2}`,
                '--depth': depth,
                '--span': from - to + 1,
              } as CSSProperties
            }
          />
        ))}
      </ol>
    </li>
  );
}
