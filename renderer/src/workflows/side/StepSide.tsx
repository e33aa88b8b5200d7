/*
 * Shows the side panel for one step, outer or inner, with its place among its siblings, buttons to
 * move or remove it, its name and its own rows. The step is looked up anew from the address on
 * each render, and InnerStep or OuterStep draws the rest. Every edit produces a new definition
 * that goes up to the owner, who has to pass it back in for the panel to show it.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import type { AgentEntry } from '../../../../shared/types/agentCatalogue';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import { Button } from '../../components/basics/Button';
import { Field } from '../../components/basics/Field';
import {
  changeInnerStep,
  changeStep,
  type FoundStep,
  findStep,
  isSameStep,
  moveStep,
  removeStep,
  type StepAddress,
} from '../definition/edits';
import type { Refusal } from '../definition/refusals';
import { InnerStep } from './InnerStep';
import { OuterStep } from './OuterStep';

interface StepSideProps {
  address: StepAddress;
  definition: WorkflowDefinition;
  /** The definition with the providers that are chosen for the whole workflow, where they are. */
  routed: WorkflowDefinition | undefined;
  agents: readonly AgentEntry[];
  refusals: readonly Refusal[];
  onChange: (definition: WorkflowDefinition) => void;
  onRemove: (definition: WorkflowDefinition) => void;
}

/** What the rows of a step need. */
export interface StepRowsProps extends Pick<StepSideProps, 'definition' | 'routed' | 'agents' | 'onChange'> {
  found: FoundStep;
  /** Why a member of the step cannot be saved. */
  refusalOf: (field: string) => string | undefined;
}

/** Everything about one step. */
export function StepSide({ address, refusals, onRemove, ...rest }: StepSideProps) {
  const { definition, onChange } = rest;
  const found = findStep(definition, address);
  // An address may point to a step that the definition does not hold, for example after it was
  // removed.
  if (!found) return null;
  // For an inner step, siblings are the steps beside it in the same fan-out. The index starts at
  // 0, so index 0 among 4 siblings reads "step 1 of 4".
  const { phase, step, inner, siblings, index } = found;
  // Both the address and the field have to match, so a refusal about an inner step does not appear
  // on the rows of its outer step. The first match wins.
  const refusalOf = (field: string) =>
    refusals.find((one) => isSameStep(one.address, address) && one.field === field)?.sentence;
  // Both moves and the removal are worked out before any click. A missing result disables its
  // button, and a present one is exactly what the click sends, so the two cannot disagree.
  const up = moveStep(definition, address, -1);
  const down = moveStep(definition, address, 1);
  // Goes up through onRemove rather than onChange, so the owner can tell a removal from an edit.
  const without = removeStep(definition, address);
  const rename = (name: string) =>
    onChange(
      inner ? changeInnerStep(definition, address, { name }) : changeStep(definition, step.id, { name }),
    );
  // The capital letter matters: JSX would take a lowercase name for an HTML element.
  const Rows = inner ? InnerStep : OuterStep;
  return (
    <aside className="side" aria-label="Step">
      <div className="row-x">
        <span className="dim cut">
          {inner ? step.name : phase.label}, step {index + 1} of {siblings.length}
        </span>
        <span className="grow" />
        <Button
          look="bare"
          isSmall
          icon={ArrowUp}
          aria-label="Earlier"
          disabledBecause={up ? undefined : 'It is the first.'}
          onClick={() => up && onChange(up)}
        />
        <Button
          look="bare"
          isSmall
          icon={ArrowDown}
          aria-label="Later"
          disabledBecause={down ? undefined : 'It is the last.'}
          onClick={() => down && onChange(down)}
        />
        <Button
          look="bare"
          isSmall
          disabledBecause={without ? undefined : 'One step has to stay.'}
          onClick={() => without && onRemove(without)}
        >
          Remove
        </Button>
      </div>
      <div className="name">
        <Field
          label="Name of the step"
          value={(inner ?? step).name ?? ''}
          error={refusalOf('name')}
          onChange={({ currentTarget }) => rename(currentTarget.value)}
        />
      </div>
      <Rows {...rest} found={found} refusalOf={refusalOf} />
    </aside>
  );
}
