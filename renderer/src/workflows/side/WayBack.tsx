/*
 * Offers the steps that a failed or rejected step can lead back to, and reports the chosen id, or
 * undefined for none. It serves outer and inner steps alike, working on whichever of them was
 * found.
 */
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { type FoundStep, findStep } from '../definition/edits';
import { SideRow } from './SideRow';

const NOWHERE = '';

interface WayBackProps {
  label: string;
  found: FoundStep;
  definition: WorkflowDefinition;
  refusal: string | undefined;
  onChange: (loopback: string | undefined) => void;
}

/** Where the work begins again. Only steps that come before can be chosen, and the step itself. */
export function WayBack({ label, found, definition, refusal, onChange }: WayBackProps) {
  const { step, inner, siblings, index } = found;
  const { loopback } = inner ?? step;
  // The end of a slice is exclusive, so index + 1 keeps the step itself: at index 2 the choices
  // are siblings 0, 1 and 2. A step without a name is listed by its id.
  const earlier = siblings.slice(0, index + 1).map(({ id, name = id }) => ({ id, label: name }));
  // A saved target outside these choices, such as a later step or one in another part, is added
  // but disabled. The menu can then show the current value without offering it again.
  const elsewhere =
    loopback !== undefined && !earlier.some(({ id }) => id === loopback)
      ? [
          {
            id: loopback,
            label: findStep(definition, { stepId: loopback })?.step.name ?? 'A step that is gone',
            disabledBecause: 'It stands elsewhere.',
          },
        ]
      : [];
  return (
    <SideRow label={label} refusal={refusal}>
      <ChoiceMenu
        label={label}
        choices={[{ id: NOWHERE, label: 'None' }, ...earlier, ...elsewhere]}
        value={loopback ?? NOWHERE}
        onChange={(id) => onChange(id === NOWHERE ? undefined : id)}
      />
    </SideRow>
  );
}
