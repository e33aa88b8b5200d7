/** How the agent that leads a run works through a step that is done once for each item. */
import { DEFAULT_FAN_OUT_DISPATCH, type FanOutDispatch } from '../../../../shared/types/executionModel';
import {
  effectiveMaxConcurrency,
  type FanOutInnerStep,
  type FanOutSpec,
  flattenSteps,
  type WorkflowDefinition,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { segmentFanOutInner, stageScriptName } from './stageScripts';

export interface FanOutOptions {
  /**
   * Left out, it falls back to `DEFAULT_FAN_OUT_DISPATCH`. Only 'workflow' adds the rules about
   * scripts.
   */
  dispatch?: FanOutDispatch;
  /** By which the installed scripts are named. */
  workflowName?: string;
  /**
   * Only 'thorough' changes the text; any other level reads like none.
   */
  tuningLevel?: string | null;
}

/**
 * Lets the filter below narrow the type, so that the renderers can read `fanOut` without checking
 * it again.
 */
type FanOutStep = WorkflowStep & { fanOut: FanOutSpec };

/** Empty without a definition, and for one in which no step fans out. */
export function buildFanOutAppend(
  definition: WorkflowDefinition | null,
  options: FanOutOptions = {},
): string {
  // Steps of all phases are taken in one flat list, and each that fans out gets its own section,
  // parted by a blank line.
  return (definition ? flattenSteps(definition) : [])
    .filter((step): step is FanOutStep => step.fanOut !== undefined)
    .map((step) => renderFanOut(step, options))
    .join('\n\n');
}

function renderFanOut(step: FanOutStep, options: FanOutOptions): string {
  const { fanOut, id } = step;
  // Only lanes over tasks have a ref to name, so this decides both how the items are described and
  // whether the rule about refs is added.
  const isOverTasks = fanOut.over === 'tasks';
  const items = isOverTasks
    ? "the run's tasks, one lane per task"
    : `the resolved item set (\`${fanOut.over}\`)`;
  // Rules that always hold come first; those about scripts come last, because they make exceptions
  // to the stage-by-stage way described above them.
  const rules = [
    'Tell each delegate all it needs: its item, and the running files-touched list of the lane. It knows nothing of this conversation.',
    ...(isOverTasks
      ? ["Name the task's ref in every dispatch: the progress of the lane is read from it."]
      : []),
    'A stage that finds a fault sends its lane back to the stage named there. A stage that names none goes back to THE FIRST stage of the chain. Hand on what was found.',
    'For such a fault the loopback IS the response: do not file a finding about it as well.',
    'An optional stage may be left out when it has nothing to do. A lane that still fails after three loopbacks ends there; say so and go on with the others.',
    ...scriptRules(step, options),
  ];
  return `# Fan-out execution of \`${id}\`

Go through ${items}. Work on at most ${effectiveMaxConcurrency(fanOut)} lanes at once, and take each lane through these stages, in this order:

${fanOut.inner.map((stage, index) => `${index + 1}. ${renderStage(stage, fanOut, options)}`).join('\n')}

${rules.map((rule) => `- ${rule}`).join('\n')}`;
}

function renderStage(stage: FanOutInnerStep, { inner }: FanOutSpec, { tuningLevel }: FanOutOptions): string {
  // A stage without a name is called by its id, and one without a loopback goes back to the first
  // stage. With alpha and beta, a beta that names none yields "back to id `alpha`".
  const { id, name = id, agent, optional, loopback = inner[0]?.id } = stage;
  const line = `\`${id}\` — ${name}${optional ? ' (optional)' : ''} → delegate to \`halvoran-${agent}\`; on failure back to id \`${loopback}\`.`;
  // Both must hold: in a thorough run the other stages keep their plain line, since viewports mean
  // nothing to them.
  const isThorough = tuningLevel === 'thorough' && isVisualMergeGate(stage);
  return isThorough
    ? `${line} This run is tuned **thorough**: have it look at desktop, tablet, and mobile viewports.`
    : line;
}

function isVisualMergeGate({ agent, firmGate }: FanOutInnerStep): boolean {
  // The agent alone is not enough: the stage must also be marked as a firm gate.
  return firmGate === true && agent === 'visual-verify';
}

/** The scripts take all items through stages between which nobody has to decide. */
function scriptRules({ id, fanOut }: FanOutStep, { dispatch, workflowName = '' }: FanOutOptions): string[] {
  // In any other dispatch the leading agent must not hear of scripts at all.
  if ((dispatch ?? DEFAULT_FAN_OUT_DISPATCH) !== 'workflow') return [];
  const scripts = segmentFanOutInner(fanOut.inner).flatMap((segment) => {
    // Becomes false for a segment that is no batch. That, like a batch for which no name comes
    // back, adds no rule, and its stages stay with the leading agent.
    const name = segment.kind === 'batch' && stageScriptName(workflowName, id, segment.steps);
    if (!name) return [];
    const stages = segment.steps.map((stage) => `\`${stage.id}\``).join(', ');
    return [
      `Do not start the agents of ${stages} one by one: the script "halvoran-${name}" does, for all items in one call. Call Workflow({name: "halvoran-${name}", args: [{id, brief}]}), where the brief is all that the agents are told about an item.`,
    ];
  });
  // Without a script the explanation of its answer would describe something the agent cannot call.
  if (scripts.length === 0) return [];
  return [
    ...scripts,
    'A script answers with one entry for each item: {id, passed, stoppedAt?, goBackTo?, files, reports}. Where `passed` is false, take the item back to the stage in `goBackTo`. Every other stage you drive yourself, as above.',
  ];
}
