/*
 * Draws a workflow from top to bottom, one section for each part and one grid of stations in each
 * section. Stations first gives every step a fixed grid row, then places the stations, the lines
 * for the items of fan-out steps and the arcs by those same rows. Removed steps stay visible in
 * their rows with a button that puts them back, but they take no part in the arcs. Nothing is kept
 * in state here: a click only reports a step through onOpen or onPutBack.
 */
import { Undo2 } from 'lucide-react';
import { type CSSProperties, Fragment } from 'react';
import type { AgentEntry } from '../../../../shared/types/agentCatalogue';
import {
  effectiveMaxConcurrency,
  isHumanGate,
  type WorkflowDefinition,
} from '../../../../shared/types/workflows';
import { Button } from '../../components/basics/Button';
import { Mark } from '../../components/basics/Mark';
import { classes } from '../../components/classes';
import { effortInWords } from '../../sessions/agentChoices';
import type { Part, StepRow } from '../definition/comparison';
import { isSameStep, type StepAddress } from '../definition/edits';
import type { Refusal } from '../definition/refusals';
import { workerInWords, workerOf } from '../definition/worker';
import { arcsOf } from './arcs';
import { Line } from './Line';

export interface RouteProps {
  parts: readonly Part[];
  /** As it runs, with the providers that are chosen for it. */
  definition: WorkflowDefinition;
  agents: readonly AgentEntry[];
  refusals: readonly Refusal[];
  open: StepAddress | undefined;
  onOpen: (address: StepAddress) => void;
  onPutBack: (stepId: string) => void;
}

/** The steps as stations, from top to bottom. Arcs lead back; what may be skipped is dashed. */
export function Route({ parts, ...route }: RouteProps) {
  // Each part numbers its rows from 1 and looks for arcs among its own steps, so a loopback to a
  // step in another part draws no arc.
  return parts.map(({ phase, rows }) => (
    <section key={phase.id} className="part" aria-label={phase.label}>
      <h2>{phase.label}</h2>
      <Stations rows={rows} {...route} />
    </section>
  ));
}

function Stations({ rows, ...route }: { rows: readonly StepRow[] } & Omit<RouteProps, 'parts'>) {
  // The line that the items of a step walk takes a row of its own.
  const places = new Map<string, number>();
  let nextRow = 1;
  for (const { step } of rows) {
    // Removed steps are counted as well, so that they keep a place between their neighbours.
    places.set(step.id, nextRow);
    // Step A, then B with a fanOut, then C get rows 1, 2 and 4; row 3 is left for the line of B.
    nextRow += step.fanOut ? 2 : 1;
  }
  // Without the removed steps, a loopback that points to one of them finds no target and gets no
  // arc.
  const steps = rows.filter(({ state }) => state !== 'gone').map(({ step }) => step);
  // arcsOf answers with indexes into steps, which are not grid rows. If the first row is a removed
  // step, index 0 stands in row 2. An arc from row 4 back to row 2 is styled "2 / 5", because the
  // end line of a grid span lies after the last row that it covers.
  const rowOf = (index: number) => places.get(steps[index]?.id ?? '') ?? 1;
  return (
    <ol className="stations">
      {rows.map((row) => {
        const { step, state } = row;
        const gridRow = places.get(step.id) ?? 1;
        // Returns before the Fragment, so a removed step with a fanOut shows no line, though its
        // second row stays reserved.
        if (state === 'gone') {
          return <Gone key={step.id} row={row} gridRow={gridRow} onPutBack={route.onPutBack} />;
        }
        return (
          <Fragment key={step.id}>
            <Station row={row} gridRow={gridRow} {...route} />
            {step.fanOut && <Line step={step} line={step.fanOut} gridRow={gridRow + 1} {...route} />}
          </Fragment>
        );
      })}
      {arcsOf(steps).map(({ from, to, depth }) => (
        <li
          key={`${from} ${to}`}
          aria-hidden
          className="arc"
          style={{ gridRow: `${rowOf(to)} / ${rowOf(from) + 1}`, '--depth': depth } as CSSProperties}
        />
      ))}
    </ol>
  );
}

interface StationProps extends Omit<RouteProps, 'parts'> {
  row: StepRow;
  gridRow: number;
}

function Station({
  row: { step, state },
  gridRow,
  definition,
  agents,
  refusals,
  open,
  onOpen,
}: StationProps) {
  const isGate = isHumanGate(step);
  const isOpen = isSameStep(open, { stepId: step.id });
  // Compares the stepId alone, so a refusal about an inner step marks the station of the outer
  // step too. Only the first one found is shown.
  const refusal = refusals.find(({ address }) => address?.stepId === step.id);
  return (
    <li
      className={classes('station', isGate && 'you', step.optional && 'may', isOpen && 'on')}
      style={{ gridRow }}
    >
      <button type="button" aria-current={isOpen || undefined} onClick={() => onOpen({ stepId: step.id })}>
        <i className="dot" />
        <b className="cut">{step.name || 'Without a name'}</b>
        {state && <span className="new">{state}</span>}
        <span className="how cut">
          {isGate
            ? 'you'
            : step.fanOut
              ? `${effectiveMaxConcurrency(step.fanOut)} at once`
              : howItRuns(definition, step.agent, agents)}
        </span>
        {step.optional && <span className="unseen">may be skipped</span>}
        {refusal && <Mark kind="block" label={refusal.sentence} />}
      </button>
    </li>
  );
}

function Gone({ row: { step }, gridRow, onPutBack }: Pick<StationProps, 'row' | 'gridRow' | 'onPutBack'>) {
  return (
    <li className="station gone" style={{ gridRow }}>
      <del className="cut">{step.name}</del>
      <span className="grow" />
      <Button look="bare" isSmall icon={Undo2} onClick={() => onPutBack(step.id)}>
        Put it back
      </Button>
    </li>
  );
}

/** "Claude Opus 5.5, high" */
function howItRuns(definition: WorkflowDefinition, agentKey: string, agents: readonly AgentEntry[]): string {
  const worker = workerOf(definition, agentKey, agents);
  // A missing effort is filtered out before the join, so the text does not end in a comma.
  return [workerInWords(worker), worker.effort && effortInWords(worker.effort)].filter(Boolean).join(', ');
}
