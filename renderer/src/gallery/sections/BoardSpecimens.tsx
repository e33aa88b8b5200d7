/*
 * Shows the cards and lanes of the board from constant data. Cards are written out one by one,
 * with a helper that turns a row of states into the parts of an idea, while the lanes come from a
 * table and are drawn against one list of steps. The lanes are a component of their own because
 * the sample run shows them as well.
 */
import { Card } from '../../components/board/Card';
import type { IdeaPart } from '../../components/board/IdeaParts';
import { Lane, LaneHeads, type LaneState } from '../../components/board/Lane';
import { Specimen } from '../Specimen';

/**
 * Pairs states with the five names by position and fills the rest with 'none'. For example,
 * parts('complete', 'complete', 'complete', 'working') leaves Stories at 'none'. A sixth state
 * would have no name to go with and is dropped.
 */
export const parts = (...states: IdeaPart['state'][]): IdeaPart[] =>
  ['Spec', 'Prototype', 'Architecture', 'Epics', 'Stories'].map((name, index) => ({
    name,
    state: states[index] ?? 'none',
  }));

/**
 * The heads and every lane receive this same array, so the columns cannot differ in number or
 * order between them.
 */
const STEPS = ['Implement', 'Tests', 'Review', 'Verify', 'Look', 'Merged'];

/**
 * One lane for each kind of state. The merged and queued ones name no step, and the blocked and
 * queued ones leave out `took`, which is why it is optional. Titles must differ, since they serve
 * as keys.
 */
const LANES: readonly { title: string; about: string; state: LaneState; took?: string }[] = [
  {
    title: 'Write notices in three languages',
    about: 'TASK-661 Claude, +212 −8',
    state: { kind: 'merged' },
    took: '21 min',
  },
  {
    title: 'Stop notices for cancelled sailings',
    about: 'TASK-664 fixing 2 remarks, round 2',
    state: { kind: 'sentBack', step: 2 },
    took: '14 min',
  },
  {
    title: 'Log who read a notice',
    about: 'TASK-665 opening /notices in a browser',
    state: { kind: 'checking', step: 3 },
    took: '9 min',
  },
  {
    title: 'Show notices on the harbour board',
    about: 'TASK-663 Claude',
    state: { kind: 'working', step: 1 },
    took: '3 min',
  },
  {
    title: 'Send notices to one sailing',
    about: 'TASK-662 waits for TASK-661',
    state: { kind: 'blocked', step: 0 },
  },
  {
    title: 'Quiet hours',
    about: 'TASK-666 the build needs Node 22',
    state: { kind: 'failed', step: 1 },
    took: '2 min',
  },
  { title: 'Notices by mail', about: 'TASK-669', state: { kind: 'queued' } },
];

/**
 * The single card in the second specimen covers all five conditions of its label: four states are
 * passed, and the missing fifth becomes 'none'.
 */
export function BoardSpecimens() {
  return (
    <>
      <Specimen label="Cards: open, plain, blocked, in pencil">
        <Card
          reference="IDEA-031"
          priority="P0"
          title="Offline tickets"
          about="Planner is writing stories"
          mark="run"
          parts={parts('complete', 'complete', 'complete', 'working')}
          isOpen
        />
        <Card
          reference="TASK-655"
          priority="P0"
          title="Accept Apple Pay"
          about="Waits for your certificate"
          mark="block"
        />
        <Card reference="" title="Show the refund before it is paid" about="Refunds" isDraft />
      </Specimen>
      <Specimen label="Parts of an idea: complete, skipped, out of date, in work, not begun">
        <Card
          reference="IDEA-029"
          priority="P1"
          title="Quiet hours for notices"
          parts={parts('complete', 'skipped', 'old', 'working')}
        />
      </Specimen>
      <Specimen label="Lanes: merged, sent back, being checked, at a step, blocked, failed, queued" isWide>
        <SampleLanes />
      </Specimen>
    </>
  );
}

/**
 * The heading is written by hand: the table has 7 lanes, and the 3 at work are those sent back,
 * being checked and working. The second lane, index 1, is the open one and stays so, because
 * onOpen does nothing.
 */
export function SampleLanes() {
  return (
    <>
      <LaneHeads steps={STEPS}>7 lanes, 3 at work</LaneHeads>
      {LANES.map((lane, index) => (
        <Lane key={lane.title} {...lane} steps={STEPS} isOpen={index === 1} onOpen={() => {}} />
      ))}
    </>
  );
}
