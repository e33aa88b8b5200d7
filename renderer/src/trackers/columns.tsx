/*
 * Settles for a tracker's states which column their issues go to, and draws the table in which the
 * person changes that. The defaults by group are laid under the person's choices on each render,
 * so a choice wins over its group. The table holds no state of its own: a change goes up through
 * onChange and comes back as chosen.
 */
import { ArrowLeftRight, ArrowRight, Minus } from 'lucide-react';
import {
  type StateMapping,
  TARGET_OF_GROUP,
  type TrackerMappingTarget,
  type TrackerState,
} from '../../../shared/types/trackerSync';
import { ChoiceMenu } from '../overlays/ChoiceMenu';

/** Where issues of each state go: as the person chose, or else as the state's kind says. */
export const targetsOf = (states: readonly TrackerState[], chosen: StateMapping): StateMapping => ({
  ...Object.fromEntries(states.map(({ id, group }) => [id, TARGET_OF_GROUP[group]])),
  ...chosen,
});

interface StateColumnsProps {
  /** The tracker. */
  name: string;
  states: readonly TrackerState[];
  /**
   * Holds what the person set and not the defaults. A state that is absent here follows its group.
   */
  chosen: StateMapping;
  /** How many issues are in each. */
  counts?: ReadonlyMap<string, number>;
  onChange: (chosen: StateMapping) => void;
}

/** The tracker's states beside the columns of the board. */
export function StateColumns({ name, states, chosen, counts, onChange }: StateColumnsProps) {
  const targets = targetsOf(states, chosen);
  // Made inside the component because the last label carries the tracker's name.
  const choices: { id: TrackerMappingTarget; label: string; about?: string }[] = [
    { id: 'idea', label: 'Idea' },
    { id: 'ready', label: 'Ready' },
    {
      id: 'indev',
      label: 'In development',
      about: 'Set from here, when an agent begins. Never brought here.',
    },
    { id: 'done', label: 'Done' },
    { id: 'wontdo', label: 'Won’t do' },
    { id: 'dont', label: `Stay in ${name}` },
  ];
  return (
    <table className="tbl columns">
      <thead className="unseen">
        <tr>
          <th>{name}</th>
          <th>Way</th>
          <th>Here</th>
        </tr>
      </thead>
      <tbody>
        {states.map(({ id, name: state }) => {
          const target = targets[id] ?? 'dont';
          // The icon tells the direction: a dash where nothing crosses, one arrow for 'indev',
          // which is set from here alone, and both ways for the rest.
          const Way = target === 'dont' ? Minus : target === 'indev' ? ArrowRight : ArrowLeftRight;
          return (
            <tr key={id}>
              <td>
                {state} {counts && <span className="dim">{counts.get(id) ?? 0}</span>}
              </td>
              <td>
                <Way aria-hidden className="dim" />
              </td>
              <td>
                <ChoiceMenu
                  look="bare"
                  label={state}
                  choices={choices}
                  value={target}
                  onChange={(to) => onChange({ ...chosen, [id]: to })}
                />
              </td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
