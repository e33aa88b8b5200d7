/** The prompt of whoever leads a workflow that a user has made. Built-in workflows bring a document instead. */
import {
  effectiveMaxConcurrency,
  isHumanGate,
  type WorkflowDefinition,
  type WorkflowStep,
} from '../../../shared/types/workflows';

/**
 * The phrases quoted here, such as "delegate to", "HUMAN GATE" and "fans out over", are the ones
 * that renderStep writes. Change them in both places, or the agent meets lines that nobody has
 * explained to it.
 */
const CUSTOM_ORCHESTRATOR_HARNESS = `# Lead this workflow

You lead the workflow below. Go through its phases and their steps in order. You do not do the steps yourself: hand each
one to the agent that it names, and judge what comes back.

Each step is one line: its id in backticks, its name, and after the arrow who does it. What is indented below it belongs
to the step.

- Report every step with \`halvoran_report_step\`, under its id, when you begin it and when it is done.
- "delegate to": start the sub-agent of exactly that name. It knows nothing of this conversation, so give it the task,
  what earlier steps found, and the files that matter. Only you call tools named \`halvoran_…\`; sub-agents hand back text.
- "HUMAN GATE": report the step first, then ask with AskUserQuestion. Offer "Approve", "Revise" and "Reject", and say in
  the question what there is to decide on. Never pass a gate without an answer. After "Revise", go back to the step that
  the gate loops back to, with what the person said. After "Reject", end the workflow.
- "optional": leave the step out when it has nothing to add, and say so.
- "retries": how often you may start a failed step again, each time with what went wrong. Without the line, not at all.
- "on failure → loop back to": when the step still fails, continue at the step named there, with what was found.
  Without such a line, stop and ask the person how to go on.
- "fans out over": the step is done once for each item, as the fan-out execution instructions tell.

When the last step is done, say in a few sentences what was achieved and what is still open.`;

const PROMPT_SEPARATOR = '\n\n---\n\n';

/**
 * The general instructions come first and the graph last, so the text up to the separator is the
 * same for every workflow.
 */
export function renderCustomFlowPrompt(definition: WorkflowDefinition): string {
  return CUSTOM_ORCHESTRATOR_HARNESS + PROMPT_SEPARATOR + renderWorkflowGraph(definition);
}

/**
 * Phases and steps keep the order of the definition, since the agent is told to go through them in
 * order. A phase shows only its label; a definition without phases leaves just the title.
 */
function renderWorkflowGraph({ phases }: WorkflowDefinition): string {
  const sections = phases.map(({ label, steps }) => `## ${label}\n\n${steps.map(renderStep).join('\n')}`);
  return ['# Workflow graph', ...sections].join('\n\n');
}

/**
 * One line for the step, then indented lines only for what is set. A step "spell" that is optional
 * and has retries of 0 becomes its own line and "optional", nothing more.
 */
function renderStep(step: WorkflowStep): string {
  const { id, name, agent, desc, optional, retries = 0, loopback, fanOut } = step;
  // A gate does not show its agent, because the leading agent asks the person itself. Otherwise
  // the name gets the prefix "halvoran-", so "doc-writer" is started as "halvoran-doc-writer".
  const action = isHumanGate(step) ? 'HUMAN GATE (AskUserQuestion)' : `delegate to \`halvoran-${agent}\``;
  const lines = [`- \`${id}\` — ${name} → ${action}`];
  if (desc) lines.push(`  ${desc}`);
  if (optional) lines.push('  - optional');
  // A missing line means that the step may not be started again, which is how the instructions
  // read it.
  if (retries > 0) lines.push(`  - retries: ${retries}`);
  if (loopback) lines.push(`  - on failure → loop back to \`${loopback}\``);
  if (fanOut) {
    // Only the length of the inner chain and the limit are given here; how to carry it out is left
    // to the fan-out instructions that the line points to.
    const chain = `${fanOut.inner.length}-step inner chain`;
    const cap = `at most ${effectiveMaxConcurrency(fanOut)} concurrent`;
    lines.push(
      `  - fans out over \`${fanOut.over}\` — ${chain}, ${cap} (see the appended fan-out execution instructions)`,
    );
  }
  return lines.join('\n');
}
