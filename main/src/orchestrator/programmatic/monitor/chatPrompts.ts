/*
 * Builds the prompts for a turn in which a person talks to the supervisor of a run. Both prompts
 * join the charter, the role for the turn, the digested history and the person's words with blank
 * lines between them. The first only answers questions, while the second also carries the contract
 * for requesting an action, whose answer parseConverseOutput reads back. The list of kinds in that
 * contract is rendered from the action table, so table, schema and prompt stay in step. The
 * charter and the history parts are exported because the gate prompts are built from them too.
 */
import { describeReturnShape, listActionKinds } from './chatActions';
import { digestConversation, digestSteps, type HistorySnapshot, laneSection } from './historyDigests';

export interface MonitorContext {
  runId: string;
  projectId: number;
  workflowName: string;
  /** Where every question is looked into. */
  worktreePath: string;
}

/**
 * Opens the gate and blocking-item prompts as well, so it says only what holds for each of these
 * turns. What the supervisor may do on one turn belongs in the builder.
 */
export function monitorCharter({ runId, workflowName }: MonitorContext): string {
  return (
    `You are the supervisor of one run of the workflow "${workflowName}" (run ${runId}). The program walks its steps ` +
    'and starts a fresh agent for each. You start nothing and change no file.'
  );
}

export function buildAnswerPrompt(
  context: MonitorContext,
  question: string,
  history: HistorySnapshot,
): string {
  return [
    monitorCharter(context),
    "Your role on this turn is to MONITOR the run and answer the user's questions about it. Do not try to run, edit or re-order steps.",
    ...historyParts(history),
    `The user asks:\n${question}`,
    "Answer concisely and concretely, grounded in the run's history above. You may use the read-only tools Read, Grep and Glob to inspect the worktree when that is needed to answer accurately. Never attempt to run or modify the workflow.",
  ].join('\n\n');
}

export function buildActionAnswerPrompt(
  context: MonitorContext,
  text: string,
  history: HistorySnapshot,
): string {
  return [
    monitorCharter(context),
    "Answer the user's message, and attach an action where one is wanted. The program carries it out: you only request it, and you never claim it succeeded yourself.",
    ...historyParts(history),
    `The user says:\n${text}`,
    ACTION_CONTRACT,
    "Answer concisely and concretely, grounded in the run's history above. You may use the read-only tools Read, Grep and Glob to inspect the worktree when that is needed to answer accurately.",
  ].join('\n\n');
}

/**
 * Returns two parts for the caller to spread into its own blank-line join. The lane section is
 * appended to the timeline with nothing between, so any separator has to come from laneSection
 * itself.
 */
export function historyParts(history: HistorySnapshot): string[] {
  return [
    `Step timeline so far:\n${digestSteps(history.steps)}${laneSection(history)}`,
    `Recent conversation:\n${digestConversation(history.conversation)}`,
  ];
}

/**
 * Evaluated once when the module loads, after the action table it imports. The kinds are listed
 * from the table, but the paragraph on the two that run at once is written by hand: it must name
 * exactly the rows without a `stageLine`, or the model is told something the host does not do.
 */
const ACTION_CONTRACT = `# Actions

Return ${describeReturnShape()}
Set only the fields relevant to the chosen kind:

${listActionKinds()}

Attach an action when the user EXPLICITLY asks for it. Attach one PROACTIVELY, without being asked, when the user describes a problem and you are CONFIDENT which single action fixes it; your reply MUST explain WHY you staged it. AT MOST ONE action per reply. Either way the action is host-staged behind the confirm/cancel gate.

CONFIRM BEFORE YOU ACT (host-enforced): the host does not run the action, it will STAGE it and ask the user. On the user's next message return an action of kind "confirm" when the user agrees, or kind "cancel" when the user declines. A staged proposal EXPIRES when the next message is not a confirmation. "file_note" is the low-risk kind.

Two kinds run at once: "retry_step" and "switch_to_orchestrated" are NOT staged.
- "retry_step" must NEVER be attached proactively.
- "switch_to_orchestrated" is the other exception. When the user explicitly asks for the handover, ATTACH IT ON THAT SAME TURN and do NOT ask them to confirm a request they just made. Only when proposing the handover UNPROMPTED wait for their EXPLICIT confirmation on a later turn. It is ONE-WAY: the run never returns to step-by-step execution. Give a faithful summary of the user's request as \`reason\`. Agents of single steps that are pinned to another runtime are switched to this one.

Edits of tasks touch only NOT-YET-STARTED tasks and take effect in the NEXT wave of the sprint. Skipping and un-skipping concern steps that the run HASN'T reached yet.`;
