/**
 * What a step obliges its agent to do beyond the step's own `desc`: what to report, what to record, which line to end
 * with, what to leave alone. An agent that leads a whole run reads the same things in the run's document, so a change
 * here is a change in `../workflows/` too.
 *
 * Programs read some of the words: verdict lines, headings, titles of findings. Where a phrase looks odd, look for its
 * reader before you mend it.
 */
import { resolveStepAgentKey } from '../../../../shared/agents';
import type { StepPromptInput } from './stepPrompt';

/** An empty text stands for a contract that does not bind this step. */
type Contract = (input: StepPromptInput) => string;

/**
 * Gives one text for each contract, the empty ones included; `composeStepPrompt` filters those out
 * and joins the rest. `CONTRACTS` and the tables below are constants that are set after this
 * declaration, so a call while the module is still loading would throw.
 */
export function stepContracts(input: StepPromptInput): string[] {
  return CONTRACTS.map((contract) => contract(input));
}

/** For whoever hands the findings of a run to an agent. */
export const ADDRESS_REVIEW_FINDINGS_CONTRACT = `## Findings contract (address-review)

Your input is the run's own review queue. Read it with \`halvoran_list_run_findings\` and give every finding to the
sub-agent, with its id. It returns one verdict for each. You act on it, the sub-agent can't:

- **FIXED** → \`halvoran_resolve_finding\` with resolution_kind: 'fixed'
- **TRIAGED** → \`halvoran_resolve_finding\` with resolution_kind: 'triaged', and the reason as note
- **DEFERRED** → do NOTHING. The finding stays open for a person.

Without findings there is nothing to do: say so and end.`;

/**
 * The order here is the order of the sections in the prompt. Each contract decides for itself
 * whether it binds, so several may speak to one step: `epics` in a planner run with merged
 * decomposition gets both `mergedDecomposition` and `ideaComponents`. The functions can be listed
 * before they are written because function declarations are hoisted.
 */
const CONTRACTS: Contract[] = [
  answerForm,
  addressReview,
  compoundDiscipline,
  ideaSizeGuard,
  decomposeEverything,
  mergedDecomposition,
  noDesignFork,
  buildBreaks,
  approvedRecommendations,
  approvedRunbook,
  artifactToReport,
  ideaComponents,
];

/** For steps whose answer decides where the walk goes on, whatever their agent was told elsewhere. */
const ANSWER_FORMS: Record<string, string> = {
  'task-verify': `## How the answer is read

- It begins with the line \`VERDICT: PASS\` or \`VERDICT: FAIL\`.
- After FAIL, "## Fix guidance" holds all that whoever mends the task gets to see.
- After PASS, "## Visual verification task" holds one fenced JSON object: \`version\` 1, \`summary\`, and \`behaviors\`,
  each with \`id\`, \`description\` and \`expected\`. When nothing can be seen, the section is one line that begins with
  "Not applicable" and says why.`,
  'code-review': `## How the answer is read

- "## Blocking" lists the defects that must be mended before the task goes on. Whoever mends them sees only this
  list.
- The last line is \`REVIEW: BLOCKING\` or \`REVIEW: CLEAN\`.`,
  'sprint-verify': `## How the answer is read

It begins with the line \`VERDICT: PASS\` or \`VERDICT: FAIL\`, and "## Failures" lists what fails, the worst first. End
with the sub-agent's answer, whole and unchanged.`,
};

/**
 * The lookup goes by agent key, not by step id, so a step with a name of its own still gets the
 * form that belongs to its agent. An agent without a form gets the empty text.
 */
function answerForm({ step }: StepPromptInput): string {
  return ANSWER_FORMS[agentKeyOf(step)] ?? '';
}

function addressReview({ step, bootstrapProtectedPaths: paths = [] }: StepPromptInput): string {
  // Either match is enough. A step `act-on-review` whose agent is `address-review` is bound in a
  // workflow of any name.
  if (step.id !== 'address-review' && agentKeyOf(step) !== 'address-review') return '';
  // Without paths the second section is left out whole, as its ban would otherwise stand above an
  // empty list.
  return paths.length === 0
    ? ADDRESS_REVIEW_FINDINGS_CONTRACT
    : `${ADDRESS_REVIEW_FINDINGS_CONTRACT}\n\n${protectedPaths(paths)}`;
}

function protectedPaths(paths: readonly string[]): string {
  return `## Files that nobody may change

${list(paths)}

The proof that this project can be started and looked at is content-addressed: it holds for these files as they are
committed. Edit one, and the next verification is silently skipped. Revert one, and the proof claims something that
is no longer there. Defer a finding that would need it.

Relay this list to the sub-agent, which cannot see this text.`;
}

function compoundDiscipline({ workflowName }: StepPromptInput): string {
  // No step id is tested, so every step of the workflow gets this, from loading the sprint to
  // writing back.
  if (workflowName !== 'compound') return '';
  return `## Compound review-queue discipline

What this run learns stands in its recommendations and nowhere else. NEVER file a discarded candidate, in whatever
form. Both gates of this flow are steps of it, the last one being \`human-review\`, so the flow
emits NO \`decision\` review items anywhere.`;
}

function ideaSizeGuard({ workflowName, step, runOwnedIdeaIds = [] }: StepPromptInput): string {
  const count = runOwnedIdeaIds.length;
  // A run with a single idea has nothing to drop it from, so the guard starts at two: three ids in
  // `planner` bind the `context` step, one id does not.
  if (workflowName !== 'planner' || step.id !== 'context' || count < 2) return '';
  return `## Idea-size guard (batched run)

This run was seeded with ${count} ideas, and they are planned together. When one is too large for that, file it
with \`halvoran_report_finding\`:

- kind "decision", title \`idea-size-guard: <the idea's ref>\`
- payload \`{"gate":"idea-size-guard"}\`
- in the body, why it needs a run of its own

Then DROP that idea from this run's working set: leave it as it is, and go on with the others.`;
}

/** The steps that could leave ideas out. */
const STEPS_OVER_ALL_IDEAS = ['ideas', 'expand-spec', 'tasks'];

function decomposeEverything({ workflowName, step, ideaDecisions }: StepPromptInput): string {
  // `epics` is missing from the list, so that step gets no such text in a launch.
  if (workflowName !== 'launch' || !STEPS_OVER_ALL_IDEAS.includes(step.id)) return '';
  // The blank line in front belongs to this piece, so a run without decisions ends at the sentence
  // about denied ideas and leaves no gap.
  const decided = ideaDecisions ? `\n\nThis is what was decided:\n\n${ideaDecisions}` : '';
  return `## Decompose everything approved

Every approved idea gets its spec, its epics and its tasks in this run, all of them.
Never narrow the set to save time. Take the ideas in \`BUILD_ORDER\`, but never treat \`BUILD_ORDER\` as a cut line: it
says what is built first, not what is planned. Four to eight ideas mean four to eight specs and breakdowns, and this
run is expected to pay for them. A backlog of which only a part is planned merely looks finished.

Skip only ideas that were DENIED at the approve-ideas gate. They stay on the backlog untouched.${decided}`;
}

function mergedDecomposition(input: StepPromptInput): string {
  // All three must hold. The flag alone does nothing in a launch, since `plansIdeas` admits only
  // `planner` and `ship`. `definitionMergesDecomposition` describes the same situation: a
  // definition that has `epics` but no `tasks`.
  if (!input.mergedDecomposition || !plansIdeas(input) || input.step.id !== 'epics') return '';
  return `## Task decomposition happens at THIS step

This run has no step for tasks. Only here are they created, and an idea that you pass over comes to the plan gate
without any: the run cannot go on.

- Decompose every idea in scope, a \`small\` one included. For a \`small\` idea the sub-agent proposes no epics, only
  the complete list of tasks; for a \`large\` one its epics and the complete list of tasks for each. A task has a
  title, a body, acceptance criteria, the files it will touch and the tasks it waits for.
- Create each task with \`halvoran_create_task\` (\`task_type='task'\`, \`originating_idea_id\` = its idea).
  **Fallback epic first:** for an idea with no epic, count its tasks before you create any. More than one → create
  ONE epic first (\`task_type='epic'\`, title = the idea's title, \`originating_idea_id\` = the idea) and set
  \`parent_epic_id\` to it on every task. Exactly one → no epic.`;
}

function noDesignFork({ workflowName, step }: StepPromptInput): string {
  // The `context` step of `planner` stays unbound, so a design flag returned there keeps its
  // meaning.
  if (workflowName !== 'ship' || step.id !== 'context') return '';
  return `## No design fork on this flow

\`halvoran-context\` also serves another flow and may return \`DESIGN_MODE: yes\` with a \`DESIGN_MODE_REASON:\` line.
IGNORE it: this run goes straight on to building, and a design session beside it would make two versions of one
idea. Store the other flag lines as usual. Never mention design mode, never ask about it, never start it.`;
}

const COMPILING_STEPS = ['implement', 'write-tests', 'task-verify'];

function buildBreaks({ workflowName, step }: StepPromptInput): string {
  // The step id counts beside the agent key, so a step called `implement` is bound even when
  // another agent does it.
  const builds = [agentKeyOf(step), step.id].some((key) => COMPILING_STEPS.includes(key));
  // The text speaks of lanes that share a worktree, so the right step is not enough: the workflow
  // must be one of these two.
  if (!builds || (workflowName !== 'sprint' && workflowName !== 'ship')) return '';
  return `## Build breaks outside your task

When the tree does not build, or the tests do not start, for a reason outside your task, never work around it
silently. File it with \`halvoran_report_finding\`, then go on with the task if you can:

- \`category: 'build-break'\`
- title \`Build break: <first error line verbatim>\`
- \`locations\` at the offending file, and \`task_id\` of your task

The sub-agent never writes system state. When it returns a \`## Build break\` section, YOU file it, and carry the
first error line and the file across verbatim. One finding for each break, and never the same one twice.

All lanes share one worktree, so a break that one of them caused lands in all of them.
The supervisor groups identical reports across lanes. Only identical titles let it see one break instead of many
troubled lanes.`;
}

function approvedRecommendations({ workflowName, step, recommendations }: StepPromptInput): string {
  // Recommendations of blanks alone count as none. Otherwise the step would be told to carry out a
  // section that is not there.
  if (workflowName !== 'compound' || step.id !== 'write-back' || !recommendations?.trim()) return '';
  return `## The recommendations that were approved

Carry out what stands under "## Act on", and nothing else:

${recommendations}`;
}

/**
 * The proposal and the note are independent: either may stand alone, and with neither the empty
 * array joins to the empty text, which leaves no trace in the prompt.
 */
function approvedRunbook(input: StepPromptInput): string {
  const { workflowName, step, runbookProposal: proposal, approveRunbookResolution: resolution } = input;
  if (workflowName !== 'verify-setup' || step.id !== 'prove') return '';
  const parts = [];
  if (proposal?.trim()) {
    parts.push(`## The runbook that was approved

Write this one, not a better one:

${proposal}`);
  }
  // The pattern is anchored at both ends, so the text is trimmed before the test. "Approved" is
  // dropped as a bare verdict, while "approve, but skip native-screen" goes to the step as an
  // instruction.
  if (resolution?.trim() && !BARE_VERDICT.test(resolution.trim())) {
    // The note is set as a quotation, so a heading or a list that the person typed can't pass for
    // a section of the prompt.
    parts.push(`## Gate note from the human

The person who approved the runbook wrote this. Act on it, and leave out what it excludes:

${quoted(resolution)}`);
  }
  return parts.join('\n\n');
}

/** Tells a step nothing, and would read like an order that nobody gave. */
const BARE_VERDICT = /^(approved?|reject|revise|retry)$/i;

function artifactToReport(input: StepPromptInput): string {
  const { outputArtifact } = input.step;
  // Only a step that declares an artifact is asked for a report; this also guards the
  // destructuring below.
  if (!outputArtifact) return '';
  const { atype, label } = outputArtifact;
  const report = `## Artifact to report

Report the result of this step with \`halvoran_report_artifact\`:

- atype: '${atype}'
- label: "${label}"
- payload: \`{"markdown": "<the doc>"}\``;
  // An `atype` that `followUpOf` does not know still gets the general request, without an extra
  // paragraph.
  const followUp = followUpOf(atype, input);
  return followUp ? `${report}\n\n${followUp}` : report;
}

/**
 * What more is asked depends on the kind of artifact, not on the step id. For a design artifact
 * the workflow matters too: a launch collects its design in the project brief, other workflows put
 * it into the body of the idea.
 */
function followUpOf(atype: string, { workflowName, step }: StepPromptInput): string {
  const isLaunch = workflowName === 'launch';
  switch (atype) {
    case 'compound-recommendations':
      return `The document is the one review of what this run has learned. It has an "## Act on" section and a "## Discarded"
section. Do not file the learnings a second time as findings (no kind:'finding' items), and never file a
DISCARDED candidate as a decision.`;
    case 'arch-design':
      return isLaunch
        ? `There is no idea yet, so the architecture belongs to the project. Put its "## Architecture design" section into the
project brief, keep the rest of the brief, and report the whole brief again (atype: 'project-brief').`
        : `Then fold it into the IDEA's body with \`halvoran_update_task\`, as its "## Architecture design" section. Replace the
old section, keep the rest.`;
    case 'ui-prototype':
      return isLaunch
        ? `Have the page written to \`.halvoran/prototype/index.html\` in this worktree, and pass that path as \`file\`. The page
does not outlive the run, so the prose goes into the project brief as its "## Design spec" section, in place of an
old one. Report the whole brief again (atype: 'project-brief').`
        : `Have the page written to \`.halvoran/prototype/index.html\` in this worktree, and pass that path as \`file\`. The page
does not outlive the run, so the prose goes into the idea's body with \`halvoran_update_task\`, as its
"## Design spec" section. If there is one, REPLACE that section (never stack a second copy).`;
    case 'project-brief':
      return `The document is the whole brief with its flag lines. The approval reads \`THOROUGHNESS\` from it, and every later step
works from it.`;
    case 'verify-runbook':
      // The backslash keeps `${PORT}` as plain characters. Without it the template literal would
      // look for a variable of that name instead of showing the placeholder to the agent.
      return `The document is a proposal. A person decides on it before anything is written. It has three sections:

- "## Runbook": the runbook as JSON with its evidence. \${PORT}-style placeholders stay as they are.
- "## Repo changes": each offered as Rung 2 (proposed diff), none made
- "## Risks": what may keep it from working

This is NOT a Compound run: report the proposal alone, without anything learned on the way.`;
    case 'adversarial-review':
      return reviewDocument(
        step.loopback
          ? 're-runs the design steps automatically'
          : 'changes nothing by itself: the design gate is what routes it',
      );
    default:
      return '';
  }
}

/**
 * `consequence` completes the last sentence after "A blocking verdict", so it must begin with a
 * verb and carry no full stop. The entry ids are read by `reviewRevision` too: when the highest in
 * a report is AR-3, the next reviewer is told to begin with AR-4. Renumbering would break that
 * count.
 */
function reviewDocument(consequence: string): string {
  return `The document has exactly three top-level sections: "## Blocking", "## Findings" and "## Prior entries". The
sub-agent nests them one level deeper, so promote them. Each entry keeps its "#### AR-n" heading. Do not renumber:
people and later reviews know the entries by their ids.

"## Prior entries" holds the subagent's \`### Prior entries\` ledger, VERBATIM. If there is none,
write \`None.\` under it on a first review.

Do NOT call \`halvoran_report_finding\` at this step. The next gate decides what becomes a finding, and one that you
file now would hold up the run.

End your last message with the verdict on a line of its own, \`REVIEW: BLOCKING\` or \`REVIEW: CLEAN\`, as the sub-agent
gave it. A blocking verdict ${consequence}.`;
}

function ideaComponents(input: StepPromptInput): string {
  // A launch is settled here and never reaches the plan duties, although some step ids, such as
  // `tasks`, stand in both tables with different duties.
  if (input.workflowName === 'launch') return launchComponents(LAUNCH_DUTIES[input.step.id]);
  return plansIdeas(input) ? planComponents(planDuty(input)) : '';
}

function planDuty({ step, mergedDecomposition: isMerged }: StepPromptInput): string | undefined {
  // With merged decomposition nobody comes later to record `stories`, so the `epics` step takes
  // over the duty of `tasks`. The line break makes them two bullets of one list.
  return step.id === 'epics' && isMerged
    ? `${PLAN_DUTIES.epics}\n${PLAN_DUTIES.tasks}`
    : PLAN_DUTIES[step.id];
}

/** By step. An approval completes the prototype, no agent does. */
const PLAN_DUTIES: Record<string, string> = {
  // The section alone would count as complete, and the step that expands it would pass the idea over.
  context:
    '- When you have written a first spec, set `idea-spec` to `incomplete`: a later step completes it.',
  'expand-spec': '- Set `idea-spec` to `complete` when the expanded spec stands in the idea.',
  'ui-prototype':
    '- Set `prototype` to `skipped` when nothing visible changes. Otherwise leave it: the approval completes it.',
  architecture: '- Set `architecture` to `complete` when the design stands in the idea.',
  epics: '- Set `epics` to `complete` when they are created, or to `skipped` for an idea that needs none.',
  tasks: '- Set `stories` to `complete` when all tasks are created, and `epics` when you had to create one.',
};

function planComponents(duty: string | undefined): string {
  // A step id that is not in the table looks up as undefined. The whole section then goes, since
  // its explanation serves only to carry out a duty.
  if (!duty) return '';
  return `## Idea components

An idea is planned in five components: \`idea-spec\`, \`prototype\`, \`architecture\`, \`epics\` and \`stories\`. Read their
states with \`halvoran_get_idea_components\`. Whatever reads \`complete\` is not made again, unless a revision is asked
for below. Set a state with \`halvoran_set_idea_component\` only AFTER the write that it records: a changed body marks
later components stale, and setting one clears the mark.

${duty}`;
}

/** Epics may still be added with the tasks, so that step records both. */
const LAUNCH_DUTIES: Record<string, string> = {
  'expand-spec':
    '- Set `idea-spec` to `complete`, and `architecture` too: the project brief holds the architecture of all ideas.',
  tasks: '- Set `epics` and `stories` to `complete`; `epics` to `skipped` for an idea that has none.',
};

function launchComponents(duty: string | undefined): string {
  // In a launch only `expand-spec` and `tasks` have something to record; all its other steps end
  // here.
  if (!duty) return '';
  return `## Components of the new ideas

Record what each approved idea has with \`halvoran_set_idea_component\`, in \`BUILD_ORDER\`, and only AFTER the write
that it records: a changed body marks later components stale, and setting one clears the mark.

${duty}`;
}

/**
 * `launch` is left out on purpose of the callers: it has duties of its own, and it never gets the
 * merged decomposition.
 */
function plansIdeas({ workflowName }: StepPromptInput): boolean {
  return workflowName === 'planner' || workflowName === 'ship';
}

function agentKeyOf({ id, agent }: StepPromptInput['step']): string {
  // Where the resolver finds no key, the agent's name stands in for it, so the comparisons and
  // lookups above still have a string to work with.
  return resolveStepAgentKey(id, agent) ?? agent;
}

/**
 * Ends without a line break, so the surrounding template decides how much space follows the list.
 */
function list(paths: readonly string[]): string {
  return paths.map((path) => `- \`${path}\``).join('\n');
}

function quoted(text: string): string {
  // With the flags `g` and `m` the pattern matches the start of every line, empty ones too: "a", a
  // blank line and "b" become three quoted lines. Trimming first keeps blank lines at the ends
  // from being quoted.
  return text.trim().replace(/^/gm, '> ');
}
