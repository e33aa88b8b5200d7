import { ArrowDown, ArrowUp } from 'lucide-react';
import { HUMAN_GATE_AGENT } from '../../../../shared/agents/agentKeys';
import type { AgentEntry } from '../../../../shared/types/agentCatalogue';
import {
  effectiveMaxConcurrency,
  isHumanGate,
  type WorkflowDefinition,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { Button } from '../../components/basics/Button';
import { Field, TextArea } from '../../components/basics/Field';
import { Stepper } from '../../components/basics/Stepper';
import { Switch } from '../../components/basics/Switch';
import {
  beginPart,
  changeInnerStep,
  changeStep,
  type FoundStep,
  findStep,
  isSameStep,
  joinPart,
  moveStep,
  removeStep,
  renamePart,
  type StepAddress,
} from '../definition/edits';
import type { Refusal } from '../definition/refusals';
import { AgentRows } from './AgentRows';
import { SideRow } from './SideRow';
import { WayBack } from './WayBack';

export interface StepSideProps {
  address: StepAddress;
  definition: WorkflowDefinition;
  routed: WorkflowDefinition | undefined;
  agents: readonly AgentEntry[];
  refusals: readonly Refusal[];
  onChange: (definition: WorkflowDefinition) => void;
  onRemove: (definition: WorkflowDefinition) => void;
}

/** Everything about one step. */
export function StepSide(props: StepSideProps) {
  const { address, definition, refusals, onChange, onRemove } = props;
  const found = findStep(definition, address);
  if (!found) return null;
  const { phase, step, inner, siblings, index } = found;
  const refusalOf = (field: string) =>
    refusals.find((one) => isSameStep(one.address, address) && one.field === field)?.sentence;
  const up = moveStep(definition, address, -1);
  const down = moveStep(definition, address, 1);
  const without = removeStep(definition, address);
  const rename = (name: string) =>
    onChange(
      inner ? changeInnerStep(definition, address, { name }) : changeStep(definition, step.id, { name }),
    );
  const parts = { ...props, found, refusalOf };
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
      {inner ? <InnerStep {...parts} /> : <OuterStep {...parts} />}
    </aside>
  );
}

interface PartProps extends StepSideProps {
  found: FoundStep;
  refusalOf: (field: string) => string | undefined;
}

function InnerStep({ address, found, refusalOf, ...props }: PartProps) {
  const { definition, onChange } = props;
  const { inner } = found;
  if (!inner) return null;
  const change = (part: Partial<typeof inner>) => onChange(changeInnerStep(definition, address, part));
  return (
    <>
      <AgentRows
        {...props}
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
      <SideRow label="May be skipped">
        <Switch
          label="May be skipped"
          isOn={inner.optional === true}
          onChange={(isOn) => change({ optional: isOn || undefined })}
        />
      </SideRow>
    </>
  );
}

const MOST_RETRIES = 9;
const MOST_AT_ONCE = 20;
/** No agent can show more above a question. */
const MOST_HEADER_CHARACTERS = 12;

const timesInWords = (count: number): string => ['never', 'once'][count] ?? `${count} times`;

function OuterStep({ address, found, refusalOf, ...props }: PartProps) {
  const { definition, onChange } = props;
  const { step } = found;
  const { fanOut } = step;
  const isGate = isHumanGate(step);
  const change = (part: Partial<WorkflowStep>) => onChange(changeStep(definition, step.id, part));
  return (
    <>
      {fanOut && (
        <SideRow label="At once">
          <Stepper
            label="At once"
            value={effectiveMaxConcurrency(fanOut)}
            least={1}
            most={MOST_AT_ONCE}
            inWords={String}
            onChange={(maxConcurrency) => change({ fanOut: { ...fanOut, maxConcurrency } })}
          />
        </SideRow>
      )}
      {!isGate && !fanOut && (
        <AgentRows
          {...props}
          agentKey={step.agent}
          refusal={refusalOf('agent')}
          onChooseAgent={(agent) => change({ agent })}
        />
      )}
      {!isGate && (
        <SideRow label="If it fails, try again">
          <Stepper
            label="If it fails, try again"
            value={step.retries ?? 0}
            least={0}
            most={MOST_RETRIES}
            inWords={timesInWords}
            onChange={(retries) => change({ retries })}
          />
        </SideRow>
      )}
      <WayBack
        label={isGate ? 'If you want it changed, go back to' : 'then go back to'}
        found={found}
        definition={definition}
        refusal={refusalOf('loopback')}
        onChange={(loopback) => change({ loopback })}
      />
      <SideRow label="May be skipped">
        <Switch
          label="May be skipped"
          isOn={step.optional === true}
          onChange={(isOn) => change({ optional: isOn || undefined })}
        />
      </SideRow>
      {!fanOut && (
        <SideRow label="Waits for your answer">
          <Switch
            label="Waits for your answer"
            isOn={isGate}
            onChange={(isOn) =>
              change(
                isOn
                  ? {
                      human: true,
                      agent: HUMAN_GATE_AGENT,
                      retries: 0,
                      consumesBlockingReviewItems: undefined,
                    }
                  : { human: undefined, agent: 'implement', retries: 1, gateHeader: undefined },
              )
            }
          />
        </SideRow>
      )}
      {!isGate && !fanOut && (
        <SideRow label="Clears the open findings">
          <Switch
            label="Clears the open findings"
            isOn={step.consumesBlockingReviewItems === true}
            onChange={(isOn) => change({ consumesBlockingReviewItems: isOn || undefined })}
          />
        </SideRow>
      )}
      {isGate && (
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
      )}
      <PartRows found={found} definition={definition} refusal={refusalOf('label')} onChange={onChange} />
      <h3 className="h4">{isGate ? 'What to ask' : 'What to do'}</h3>
      <TextArea
        label={isGate ? 'What to ask' : 'What to do'}
        value={step.desc ?? ''}
        onChange={({ currentTarget }) => change({ desc: currentTarget.value || undefined })}
      />
    </>
  );
}

interface PartRowsProps {
  found: FoundStep;
  definition: WorkflowDefinition;
  refusal: string | undefined;
  onChange: (definition: WorkflowDefinition) => void;
}

/** The first step of a part names it. */
function PartRows({ found: { phase, step, index }, definition, refusal, onChange }: PartRowsProps) {
  const isFirst = index === 0;
  const isFirstOfAll = isFirst && definition.phases[0] === phase;
  return (
    <>
      <SideRow label="Begins a part">
        <Switch
          label="Begins a part"
          isOn={isFirst}
          disabledBecause={isFirstOfAll ? 'The first step always does.' : undefined}
          onChange={(isOn) =>
            onChange(isOn ? beginPart(definition, step.id, 'New part') : joinPart(definition, phase.id))
          }
        />
      </SideRow>
      {isFirst && (
        <Field
          label="Name of the part"
          value={phase.label}
          error={refusal}
          onChange={({ currentTarget }) => onChange(renamePart(definition, phase.id, currentTarget.value))}
        />
      )}
    </>
  );
}
