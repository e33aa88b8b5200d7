/**
 * The workflows that every project has, by name. They are frozen: whoever needs another shape changes a copy.
 *
 * An agent that we start for one step sees nothing but that step's `desc`, so each says all there is to do. The
 * documents in main/src/orchestrator/workflows tell an agent that leads a whole run the same things.
 */
import type {
  FanOutSpec,
  HalvoranWorkflowName,
  WorkflowDefinition,
  WorkflowPhase,
  WorkflowStep,
} from '../types/workflows';
import { APPROVE_PLAN_STEP_ID } from './planGate';

/** The gate of verify-setup whose answer the step after it acts on. */
export const APPROVE_RUNBOOK_STEP_ID = 'approve-runbook';

type Details = Omit<WorkflowStep, 'id' | 'name' | 'agent' | 'desc'>;

function step(id: string, agent: string, name: string, desc: string, details: Details = {}): WorkflowStep {
  return { id, name, agent, mcps: [], retries: 1, ...details, desc };
}

/** Waits for a person. `gateHeader` is for names longer than the twelve characters a question's header holds. */
function gate(id: string, name: string, desc: string, details: Details = {}): WorkflowStep {
  return { id, name, agent: 'human', mcps: [], retries: 0, human: true, ...details, desc };
}

const context = step(
  'context',
  'context',
  'Get context',
  'Have `halvoran-context` write the spec of every idea in scope, from the idea and the code it touches. With `halvoran_update_task`, put it into the idea\'s body as "## Idea spec", in place of an old one, and store its `SCOPE` as `scope`. When the run has no idea yet, first create one with `halvoran_create_task` from what the person asked for.',
  { outputArtifact: { atype: 'idea-spec', label: 'Idea spec' } },
);

const approveIdea = gate(
  'approve-idea',
  'Approve idea',
  'Ask whether the idea, as its spec describes it, is worth planning.',
  { loopback: 'context' },
);

const expandSpec = step(
  'expand-spec',
  'context',
  'Expand spec',
  'Have `halvoran-context` complete the spec of every idea in scope: who uses it, how it behaves, what can go wrong, how one sees that it is done, and what is left out. With `halvoran_update_task`, replace the "## Idea spec" section of the idea\'s body with the result, and store its `SCOPE` as `scope`.',
);

const uiPrototype = step(
  'ui-prototype',
  'ui-prototype',
  'UI prototype',
  'Have `halvoran-ui-prototype` design what users will see, as one self-contained HTML page and as prose. Leave it out when nothing visible changes.',
  { outputArtifact: { atype: 'ui-prototype', label: 'UI prototype' } },
);

const architecture = step(
  'architecture',
  'architecture',
  'Architecture',
  'Have `halvoran-architecture` design how the specified behaviour fits into the code that is there.',
  { outputArtifact: { atype: 'arch-design', label: 'Architecture design' } },
);

const adversarialReview = step(
  'adversarial-review',
  'adversarial-review',
  'Adversarial review',
  'Have `halvoran-adversarial-review` look for what is wrong with the design before anything is built on it. Give it the spec, the prototype and the architecture, and the previous review if there is one.',
  { outputArtifact: { atype: 'adversarial-review', label: 'Adversarial review' } },
);

const epics = step(
  'epics',
  'epics',
  'Epics',
  'Have `halvoran-epics` split every idea in scope into epics. Create them with `halvoran_create_task`, each with its `originating_idea_id` and its acceptance criteria. A small idea needs none. On a revision, change the epics that are there with `halvoran_update_task` instead of creating them again.',
);

const tasks = step(
  'tasks',
  'tasks',
  'Tasks',
  'Have `halvoran-tasks` split every epic, and every idea without epics, into tasks that one agent can finish alone. Create them with `halvoran_create_task`, each with its `originating_idea_id`, its `parent_epic_id`, its acceptance criteria, its `files` and the tasks it waits for as `depends_on`. An idea with several tasks and no epic first gets one epic of its own title. On a revision, change the tasks that are there with `halvoran_update_task` instead of creating them again.',
  { outputArtifact: { atype: 'decomposed-stories', label: 'Decomposed stories' } },
);

const approvePlan = gate(
  APPROVE_PLAN_STEP_ID,
  'Approve plan',
  'Ask whether to build the ideas by this plan. Until then its epics and tasks are drafts that nobody else sees.',
  { loopback: 'epics' },
);

const planPhase: WorkflowPhase = {
  id: 'plan',
  label: 'Plan',
  color: '#3b6dd6',
  steps: [context, approveIdea],
};

function refinePhase(steps: WorkflowStep[]): WorkflowPhase {
  return { id: 'refine', label: 'Refine', color: '#c96442', steps };
}

const optional = (one: WorkflowStep): WorkflowStep => ({ ...one, optional: true });

const planner: WorkflowDefinition = {
  id: 'planner',
  phases: [
    planPhase,
    refinePhase([
      expandSpec,
      optional(uiPrototype),
      optional(architecture),
      { ...optional(adversarialReview), loopback: 'expand-spec' },
      gate(
        'approve-design',
        'Approve design',
        'Show what the review found, and ask whether to plan the work on this design.',
        { gateHeader: 'Design', optional: true, loopback: 'expand-spec' },
      ),
      epics,
      tasks,
      approvePlan,
    ]),
  ],
};

const analyzeDependencies = step(
  'analyze-dependencies',
  'dependency-analyzer',
  'Analyze dependencies',
  "Have `halvoran-dependency-analyzer` read the sprint's tasks and the code. Record on each task with `halvoran_update_task` which others it waits for (`depends_on`) and which files it will change (`files`), so that no two tasks meet in one file.",
);

const taskLanes: FanOutSpec = {
  over: 'tasks',
  inner: [
    { id: 'implement', agent: 'implement', name: 'Implement', loopback: 'implement' },
    { id: 'write-tests', agent: 'write-tests', name: 'Write tests', loopback: 'implement' },
    { id: 'code-review', agent: 'code-review', name: 'Code review', loopback: 'implement' },
    { id: 'task-verify', agent: 'task-verify', name: 'Verify', loopback: 'implement' },
    {
      id: 'visual-verify',
      agent: 'visual-verify',
      name: 'Visual verify',
      optional: true,
      loopback: 'implement',
      firmGate: true,
    },
  ],
};

const executeTasks = step(
  'execute-tasks',
  'implement',
  'Execute tasks',
  'Carry every task of the sprint through its stages, each in a lane of its own.',
  { fanOut: taskLanes },
);

// The only outer step whose id ends in "-verify": by that, a run's test result is found.
const sprintVerify = step(
  'sprint-verify',
  'sprint-verify',
  'Verify sprint',
  'Have `halvoran-sprint-verify` build what all lanes made together and run every check of the project. File each failure with `halvoran_report_finding`.',
);

const sprintReview = step(
  'sprint-review',
  'sprint-review',
  'Review sprint',
  'Have `halvoran-sprint-review` read the whole change for faults that no single task shows. File each with `halvoran_report_finding`, with its severity and locations.',
);

const addressReview = step(
  'address-review',
  'address-review',
  'Address review',
  "Have `halvoran-address-review` judge each open finding of this run and fix what is this change's fault.",
  { consumesBlockingReviewItems: true },
);

const reviewSprint = gate(
  'human-review',
  'Human review',
  'Say what was built, what was checked and what is left open, and ask whether the work can be merged.',
  { loopback: 'address-review' },
);

const executePhase: WorkflowPhase = {
  id: 'execute',
  label: 'Execute',
  color: '#2f8f6b',
  steps: [executeTasks],
};

const verifyPhase: WorkflowPhase = {
  id: 'verify',
  label: 'Verify',
  color: '#8a5bb8',
  steps: [sprintVerify, sprintReview, addressReview, reviewSprint],
};

const sprint: WorkflowDefinition = {
  id: 'sprint',
  phases: [{ ...planPhase, steps: [analyzeDependencies] }, executePhase, verifyPhase],
};

const ship: WorkflowDefinition = {
  id: 'ship',
  phases: [
    planPhase,
    refinePhase([
      expandSpec,
      optional(uiPrototype),
      optional(architecture),
      optional(adversarialReview),
      gate(
        'approve-designs',
        'Approve designs',
        'Show what the review found, and ask whether to plan the work on these designs.',
        { gateHeader: 'Designs', optional: true, loopback: 'expand-spec' },
      ),
      epics,
      tasks,
      approvePlan,
    ]),
    {
      id: 'materialize',
      label: 'Materialize',
      color: '#b8862b',
      steps: [
        step(
          'materialize-batch',
          'dependency-analyzer',
          'Create the sprint',
          'Create the sprint of this run from every task of the approved plan, with `halvoran_create_sprint_batch`.',
        ),
      ],
    },
    { id: 'sprint-plan', label: 'Sprint plan', color: '#3b6dd6', steps: [analyzeDependencies] },
    executePhase,
    verifyPhase,
  ],
};

const compound: WorkflowDefinition = {
  id: 'compound',
  phases: [
    {
      id: 'learn',
      label: 'Learn',
      color: '#3b6dd6',
      steps: [
        step(
          'load-sprint',
          'compound-load',
          'Load sprint',
          'Have `halvoran-compound-load` gather, for the findings that this run was started with, what went wrong, where, and how often. End with its answer, whole: the next step works from it.',
        ),
        step(
          'extract',
          'compounder',
          'Extract learnings',
          'Have `halvoran-compounder` work out from the causes what to change in the project so that the same does not happen again, and what to let go.',
          { outputArtifact: { atype: 'compound-recommendations', label: 'Recommendations' } },
        ),
        gate('approve-recommendations', 'Approve recommendations', 'Ask which recommendations to act on.', {
          gateHeader: 'Learnings',
          loopback: 'extract',
        }),
      ],
    },
    {
      id: 'apply',
      label: 'Apply',
      color: '#2f8f6b',
      steps: [
        step(
          'write-back',
          'compound-writeback',
          'Write back',
          "Have `halvoran-compound-writeback` write the approved recommendations into the project's instructions, documents and checks, and commit them.",
        ),
        gate('human-review', 'Human review', 'Show the changes, and ask whether to merge them.', {
          loopback: 'write-back',
        }),
      ],
    },
  ],
};

const verifySetup: WorkflowDefinition = {
  id: 'verify-setup',
  phases: [
    {
      id: 'derive',
      label: 'Derive',
      color: '#3b6dd6',
      steps: [
        step(
          'inspect',
          'verify-setup',
          'Inspect project',
          'Have `halvoran-verify-setup` find out from the files of the project how it is built, served and shown, and what proves that a running copy is this build. End with its answer, whole: the next step works from it.',
        ),
        step(
          'derive',
          'verify-setup',
          'Derive runbook',
          'Have `halvoran-verify-setup` propose a verification runbook and the changes to the repository that it needs. Write neither yet.',
          { outputArtifact: { atype: 'verify-runbook', label: 'Verification runbook' } },
        ),
        gate(
          APPROVE_RUNBOOK_STEP_ID,
          'Approve runbook',
          'Show the proposed runbook with every change to the repository, and ask whether to write them.',
          { gateHeader: 'Runbook', loopback: 'derive' },
        ),
      ],
    },
    {
      id: 'prove',
      label: 'Prove',
      color: '#8a5bb8',
      steps: [
        step(
          'prove',
          'verify-setup',
          'Prove runbook',
          'Write the approved runbook to `.halvoran/verify-runbook.json`, make the approved changes to the repository, and commit both. Then request a verification of each surface with `halvoran_request_verification` and tell which of them is proven. Without that tool, every surface is unproven.',
        ),
        gate(
          'human-review',
          'Human review',
          'Tell which surfaces are proven and which are not, and ask whether to merge the runbook.',
          { loopback: 'prove' },
        ),
      ],
    },
  ],
};

const launch: WorkflowDefinition = {
  id: 'launch',
  phases: [
    {
      id: 'brief',
      label: 'Brief',
      color: '#3b6dd6',
      steps: [
        step(
          'interview',
          'interview',
          'Interview',
          'Find out what the project is to become. Have `halvoran-interview` choose the questions, put them to the person with AskUserQuestion, and give it the answers, until it returns the project brief.',
          { outputArtifact: { atype: 'project-brief', label: 'Project brief' } },
        ),
        gate('approve-brief', 'Approve brief', 'Ask whether the brief says what the user wants.', {
          gateHeader: 'Brief',
          loopback: 'interview',
        }),
      ],
    },
    // The design comes before there are ideas: it belongs to the project, and the ideas are cut along it.
    {
      id: 'design',
      label: 'Design',
      color: '#b8862b',
      steps: [architecture, uiPrototype, adversarialReview],
    },
    {
      id: 'ideas',
      label: 'Ideas',
      color: '#2f8f6b',
      steps: [
        step(
          'ideas',
          'interview',
          'Ideas',
          'Have `halvoran-interview` cut the project brief into ideas that are each worth building alone, and create every one of them with `halvoran_create_task` and a summary, in their `BUILD_ORDER`. Add the `BUILD_ORDER` line to the brief and report the brief again with `halvoran_report_artifact`, as "project-brief".',
        ),
        gate('approve-ideas', 'Approve ideas', 'Ask of each idea whether to plan it.', {
          gateHeader: 'Ideas',
          loopback: 'ideas',
        }),
      ],
    },
    refinePhase([expandSpec, epics, tasks]),
  ],
};

export const WORKFLOW_DEFINITIONS: Readonly<Record<HalvoranWorkflowName, WorkflowDefinition>> = deepFreeze({
  planner,
  sprint,
  compound,
  ship,
  'verify-setup': verifySetup,
  launch,
});

function deepFreeze<Value extends object>(value: Value): Value {
  for (const member of Object.values(value)) {
    if (typeof member === 'object' && member !== null) deepFreeze(member);
  }
  return Object.freeze(value);
}
