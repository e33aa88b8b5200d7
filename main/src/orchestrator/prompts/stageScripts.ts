/**
 * Scripts for Claude Code's own workflows. With them, the agent that leads a run in a terminal sends all items of a
 * fan-out through several stages in one call, where it would otherwise start every agent by hand.
 */
import {
  effectiveMaxConcurrency,
  type FanOutInnerStep,
  type FanOutSpec,
  type WorkflowStep,
} from '../../../../shared/types/workflows';

export interface StageScript {
  /** Without the prefix "halvoran-", which its file and the script itself have. */
  name: string;
  content: string;
}

/** One script for each row of stages that no gate interrupts. A row that cannot be named gets none. */
export function renderFanOutBatchScripts(
  workflowName: string,
  steps: readonly WorkflowStep[],
): StageScript[] {
  return steps.flatMap(({ id, fanOut }) =>
    segmentFanOutInner(fanOut?.inner ?? []).flatMap((segment) => {
      if (!fanOut || segment.kind === 'gate') return [];
      const name = stageScriptName(workflowName, id, segment.steps);
      return name ? [{ name, content: renderScript(name, fanOut, segment.steps) }] : [];
    }),
  );
}

/** Null when one of the three has neither a letter nor a digit. */
export function stageScriptName(
  workflowName: string,
  stepId: string,
  [first]: readonly FanOutInnerStep[],
): string | null {
  const slugs = [workflowName, stepId, first?.id ?? ''].map(slugSegment);
  return slugs.every(Boolean) ? slugs.join('-') : null;
}

export type InnerSegment =
  { kind: 'batch'; steps: FanOutInnerStep[] } | { kind: 'gate'; step: FanOutInnerStep };

/** Firm gates stand alone, since whoever drives the items decides about them. */
export function segmentFanOutInner(inner: readonly FanOutInnerStep[]): InnerSegment[] {
  const segments: InnerSegment[] = [];
  for (const step of inner) {
    const last = segments.at(-1);
    if (step.firmGate) segments.push({ kind: 'gate', step });
    else if (last?.kind === 'batch') last.steps.push(step);
    else segments.push({ kind: 'batch', steps: [step] });
  }
  return segments;
}

const LONGEST_SLUG = 40;

/** Part of a file name: nothing of a path survives. */
export function slugSegment(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, LONGEST_SLUG);
}

function renderScript(name: string, fanOut: FanOutSpec, batch: readonly FanOutInnerStep[]): string {
  const stages = batch.map(({ id, name: title = id, agent, optional = false, loopback }) => ({
    id,
    title,
    agentType: `halvoran-${agent}`,
    optional,
    // Where nothing is said, a failure leads back to the first stage of the whole chain.
    loopback: loopback ?? fanOut.inner[0]?.id,
  }));
  const meta = {
    name: `halvoran-${name}`,
    description: `${stages.map(({ title }) => title).join(', ')}, for each item`,
    whenToUse:
      'With args: [{ id, brief }], one for each item. The brief is all that its agents are told about it.',
    phases: stages.map(({ title }) => ({ title })),
  };
  // Names come from users, so they enter the program as values only.
  return `export const meta = ${JSON.stringify(meta, null, 2)}

const STAGES = ${JSON.stringify(stages, null, 2)}
const ITEMS_AT_ONCE = ${effectiveMaxConcurrency(fanOut)}
${SCRIPT_BODY}`;
}

const SCRIPT_BODY = `const LOOPBACKS_PER_ITEM = 3

const OUTCOME = {
  type: 'object',
  properties: {
    passed: { type: 'boolean', description: 'False when the item has to go back because of what you found.' },
    report: { type: 'string', description: 'Your whole answer, as your instructions describe it.' },
    files: { type: 'array', items: { type: 'string' }, description: 'The files that you changed.' },
  },
  required: ['passed', 'report', 'files'],
}

function promptFor(item, stage, files, feedback) {
  const parts = ['Item ' + item.id + ', stage "' + stage.title + '".', item.brief]
  if (files.size > 0) parts.push('Files touched so far:\\n' + [...files].join('\\n'))
  if (feedback) parts.push('Sent back with this:\\n' + feedback)
  return parts.join('\\n\\n')
}

/** Null when the agent was stopped or could not be started; its item must still be reported. */
async function ask(stage, item, prompt) {
  const options = { label: stage.title + ': ' + item.id, phase: stage.title, agentType: stage.agentType, schema: OUTCOME }
  try {
    return await agent(prompt, options)
  } catch (error) {
    log(options.label + ' failed: ' + error.message)
    return null
  }
}

async function runItem(item) {
  const files = new Set()
  const reports = {}
  let feedback = ''
  let loopbacks = 0
  let index = 0
  while (index < STAGES.length) {
    const stage = STAGES[index]
    const outcome = await ask(stage, item, promptFor(item, stage, files, feedback))
    feedback = ''
    if (outcome) {
      for (const file of outcome.files) files.add(file)
      reports[stage.id] = outcome.report
    }
    if (outcome ? outcome.passed : stage.optional) {
      index += 1
      continue
    }
    const target = STAGES.findIndex(({ id }) => id === stage.loopback)
    if (!outcome || target < 0 || loopbacks === LOOPBACKS_PER_ITEM) {
      return { id: item.id, passed: false, stoppedAt: stage.id, goBackTo: stage.loopback, files: [...files], reports }
    }
    loopbacks += 1
    feedback = outcome.report
    index = target
  }
  return { id: item.id, passed: true, files: [...files], reports }
}

const waiting = [...args]
const results = []
async function work() {
  for (let item = waiting.shift(); item; item = waiting.shift()) results.push(await runItem(item))
}
await parallel(Array.from({ length: Math.min(ITEMS_AT_ONCE, waiting.length) }, () => work))
return results
`;
