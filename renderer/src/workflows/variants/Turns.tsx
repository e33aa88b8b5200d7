/*
 * Sets whether a workflow and its variants take part in the draw for runs, and with what weight.
 * Turns is the shared control: a switch, and a weight that shows only while the switch is on.
 * BaselineTurns and VariantTurns connect it to different data, since the workflow keeps inRotation
 * and weight in its baseline, while a variant takes part by having the status 'active'.
 */
import type { ReactNode } from 'react';
import type { Workflow, WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import { Stepper } from '../../components/basics/Stepper';
import { Switch } from '../../components/basics/Switch';
import { attempt } from '../../overlays/toastMessages';
import { nameAtLevel } from '../levels';
import { nameOf } from '../names';
import { useBaseline, useVariants } from '../workflowsData';
import { changeBaseline, changeVariant, takeTurns } from './variantDeeds';

const MOST_WEIGHT = 99;

interface TurnsProps {
  label: string;
  isOn: boolean;
  weight: number;
  /**
   * Both callbacks may reject. Turns passes them to attempt and does not wait, so the controls
   * keep showing the given values until new ones arrive as props.
   */
  onSwitch: (isOn: boolean) => Promise<void>;
  onWeigh: (weight: number) => Promise<void>;
}

/** Runs that nobody chose a variant for draw one; a higher weight is drawn more often. */
function Turns({ label, isOn, weight, onSwitch, onWeigh }: TurnsProps): ReactNode {
  return (
    <span className="dial">
      <span className="dim">{label}</span>
      <Switch label={label} isOn={isOn} onChange={(next) => void attempt(() => onSwitch(next))} />
      {isOn && (
        <Stepper
          label="Weight"
          value={weight}
          least={0}
          most={MOST_WEIGHT}
          inWords={(value) => `weight ${value}`}
          onChange={(next) => void attempt(() => onWeigh(next))}
        />
      )}
    </span>
  );
}

/** Of the workflow itself, once a variant takes turns with it. */
export function BaselineTurns({ workflow: { id } }: { workflow: Workflow }) {
  const { data: variants = [] } = useVariants(id);
  const { data: baseline } = useBaseline(id);
  // True when no variant is both active and not archived. One with the status 'active' that was
  // archived does not count. An empty list gives true as well, so nothing is shown before the
  // variants have loaded.
  const isAlone = variants.every(({ status, archived_at }) => status !== 'active' || archived_at !== null);
  if (!baseline || isAlone) return null;
  return (
    <Turns
      label="Takes turns with its variants"
      isOn={baseline.inRotation}
      weight={baseline.weight}
      onSwitch={(inRotation) => changeBaseline(id, { inRotation })}
      onWeigh={(weight) => changeBaseline(id, { weight })}
    />
  );
}

/**
 * The two controls save by different ways: the switch goes through takeTurns, the weight through
 * changeVariant.
 */
export function VariantTurns({ workflow, variant }: { workflow: Workflow; variant: WorkflowVariantRow }) {
  return (
    <Turns
      label={`Takes turns with ${nameAtLevel(nameOf(workflow), variant.tuning_level)}`}
      isOn={variant.status === 'active'}
      weight={variant.weight}
      onSwitch={(isOn) => takeTurns(variant, isOn)}
      onWeigh={(weight) => changeVariant(variant, { weight })}
    />
  );
}
