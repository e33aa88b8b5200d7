/*
 * Shows the rows for a step that stands directly in a part, in one of three forms: work for an
 * agent, a question for the person, or a fan-out over several items. The form is read from the
 * step on each render, so switching it swaps the rows at once. Most rows send a partial step
 * through change, which builds a new definition with changeStep. The rows about parts alter the
 * phases instead and call onChange themselves.
 */
import { HUMAN_GATE_AGENT } from '../../../../shared/agents/agentKeys';
import {
  effectiveMaxConcurrency,
  type FanOutSpec,
  isHumanGate,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { Field, TextArea } from '../../components/basics/Field';
import { Stepper } from '../../components/basics/Stepper';
import { beginPart, changeStep, joinPart, renamePart } from '../definition/edits';
import { AgentRows } from './AgentRows';
import { SideRow, SwitchRow } from './SideRow';
import type { StepRowsProps } from './StepSide';
import { WayBack } from './WayBack';

interface OwnRowsProps extends StepRowsProps {
  /**
   * Takes only the members that change; the step id is already bound to it in OuterStep.
   */
  change: (part: Partial<WorkflowStep>) => void;
}

/** Work for an agent, a question for the person, or work on several items at once. */
export function OuterStep(props: StepRowsProps) {
  const { found, refusalOf, definition, onChange } = props;
  const { step } = found;
  // Together with step.fanOut this picks the rows. A fan-out has no agent row, as its inner steps
  // name their own, and no switch for waiting on an answer. A gate has neither an agent row nor
  // retries.
  const isGate = isHumanGate(step);
  const change = (part: Partial<WorkflowStep>) => onChange(changeStep(definition, step.id, part));
  const task = isGate ? 'What to ask' : 'What to do';
  return (
    <>
      {step.fanOut ? (
        <AtOnce fanOut={step.fanOut} onChange={(fanOut) => change({ fanOut })} />
      ) : (
        !isGate && (
          <AgentRows
            {...props}
            agentKey={step.agent}
            refusal={refusalOf('agent')}
            onChooseAgent={(agent) => change({ agent })}
          />
        )
      )}
      {!isGate && <Retries retries={step.retries ?? 0} onChange={(retries) => change({ retries })} />}
      <WayBack
        label={isGate ? 'If you want it changed, go back to' : 'then go back to'}
        found={found}
        definition={definition}
        refusal={refusalOf('loopback')}
        onChange={(loopback) => change({ loopback })}
      />
      <SwitchRow
        label="May be skipped"
        isOn={step.optional === true}
        onChange={(isOn) => change({ optional: isOn || undefined })}
      />
      {!step.fanOut && <GateRows {...props} change={change} />}
      <PartRows {...props} />
      <h3 className="h4">{task}</h3>
      <TextArea
        label={task}
        placeholder={
          isGate
            ? 'What you should see first, and what you decide.'
            : 'All there is to do. The agent learns nothing else about the step.'
        }
        value={step.desc ?? ''}
        onChange={({ currentTarget }) => change({ desc: currentTarget.value || undefined })}
      />
    </>
  );
}

/**
 * Limits the stepper only; nothing here lowers a greater number that a definition already holds.
 */
const MOST_AT_ONCE = 20;

/**
 * Hands back a complete fanOut with the new maxConcurrency. The spread is needed, since the result
 * takes the place of the whole member and everything else in it would be lost.
 */
function AtOnce({ fanOut, onChange }: { fanOut: FanOutSpec; onChange: (fanOut: FanOutSpec) => void }) {
  return (
    <SideRow label="At once">
      <Stepper
        label="At once"
        value={effectiveMaxConcurrency(fanOut)}
        least={1}
        most={MOST_AT_ONCE}
        inWords={String}
        onChange={(maxConcurrency) => onChange({ ...fanOut, maxConcurrency })}
      />
    </SideRow>
  );
}

const MOST_RETRIES = 9;

/**
 * Counts the further tries after a failure, from 0 to 9. The list has words for 0 and 1 only, so 0
 * reads "never", 1 reads "once", and 2 falls through to "2 times".
 */
function Retries({ retries, onChange }: { retries: number; onChange: (retries: number) => void }) {
  return (
    <SideRow label="If it fails, try again">
      <Stepper
        label="If it fails, try again"
        value={retries}
        least={0}
        most={MOST_RETRIES}
        inWords={(count) => ['never', 'once'][count] ?? `${count} times`}
        onChange={onChange}
      />
    </SideRow>
  );
}

/** No agent can show more above a question. */
const MOST_HEADER_CHARACTERS = 12;

/**
 * Everything that has to change together when work becomes a question. The flag for clearing
 * findings is unset, because its switch is shown only for work and could not be turned off
 * afterwards.
 */
const AS_GATE: Partial<WorkflowStep> = {
  human: true,
  agent: HUMAN_GATE_AGENT,
  retries: 0,
  consumesBlockingReviewItems: undefined,
};
/**
 * The way back from a question to work. The earlier agent and number of retries are not
 * remembered: the step gets the agent 'implement' and one retry, whatever it had before. The
 * header goes too, as its field is shown only for a question.
 */
const AS_WORK: Partial<WorkflowStep> = {
  human: undefined,
  agent: 'implement',
  retries: 1,
  gateHeader: undefined,
};

/** Whether the person is asked here, and what goes with either. */
function GateRows({ found: { step }, change }: OwnRowsProps) {
  // Exactly one of the two rows below the switch is shown, and each belongs to the member that the
  // other form unsets.
  const isGate = isHumanGate(step);
  return (
    <>
      <SwitchRow
        label="Waits for your answer"
        isOn={isGate}
        onChange={(isOn) => change(isOn ? AS_GATE : AS_WORK)}
      />
      {isGate ? (
        <SideRow label="Question is headed">
          <Field
            label="Question is headed"
            placeholder={step.name}
            maxLength={MOST_HEADER_CHARACTERS}
            className="header"
            value={step.gateHeader ?? ''}
            onChange={({ currentTarget }) => change({ gateHeader: currentTarget.value || undefined })}
          />
        </SideRow>
      ) : (
        <SwitchRow
          label="Clears the open findings"
          isOn={step.consumesBlockingReviewItems === true}
          onChange={(isOn) => change({ consumesBlockingReviewItems: isOn || undefined })}
        />
      )}
    </>
  );
}

/** The first step of a part names it. */
function PartRows({ found: { phase, step, index }, definition, refusalOf, onChange }: StepRowsProps) {
  // Only a first step shows the name field. A refusal of that name is looked up under the address
  // of this step, with the field 'label', though the name belongs to the phase.
  const isFirst = index === 0;
  // The first step of a later phase can be switched off, which joins the phases. The first phase
  // has none before it, so there the switch is locked.
  const isFirstOfAll = isFirst && definition.phases[0]?.id === phase.id;
  return (
    <>
      <SwitchRow
        label="Begins a part"
        isOn={isFirst}
        disabledBecause={isFirstOfAll ? 'The first step always does.' : undefined}
        onChange={(isOn) =>
          onChange(isOn ? beginPart(definition, step.id, 'New part') : joinPart(definition, phase.id))
        }
      />
      {isFirst && (
        <Field
          label="Name of the part"
          value={phase.label}
          error={refusalOf('label')}
          onChange={({ currentTarget }) => onChange(renamePart(definition, phase.id, currentTarget.value))}
        />
      )}
    </>
  );
}
