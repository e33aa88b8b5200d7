/*
 * Shows the rows for a step inside a fan-out: its agent, where to go back to on failure, and
 * whether it may be skipped. Each row gives a partial change, which changeInnerStep builds into a
 * new definition for onChange.
 */
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import { changeInnerStep } from '../definition/edits';
import { AgentRows } from './AgentRows';
import { SwitchRow } from './SideRow';
import type { StepRowsProps } from './StepSide';
import { WayBack } from './WayBack';

/** A step that every item of another one goes through. */
export function InnerStep({ found, refusalOf, ...rest }: StepRowsProps) {
  const { definition, onChange } = rest;
  const { step, inner } = found;
  // The found step may be an outer one, for which there is nothing to show here. StepSide chooses
  // this component only when inner is set.
  if (!inner) return null;
  // Both ids are needed: the outer step, and the step within it.
  const address = { stepId: step.id, innerId: inner.id };
  const change = (part: Partial<FanOutInnerStep>) => onChange(changeInnerStep(definition, address, part));
  return (
    <>
      <AgentRows
        {...rest}
        agentKey={inner.agent}
        refusal={refusalOf('agent')}
        onChooseAgent={(agent) => change({ agent })}
      />
      <WayBack
        label="If it fails, go back to"
        found={found}
        definition={definition}
        refusal={refusalOf('loopback')}
        onChange={(loopback) => change({ loopback })}
      />
      <SwitchRow
        label="May be skipped"
        isOn={inner.optional === true}
        onChange={(isOn) => change({ optional: isOn || undefined })}
      />
    </>
  );
}
