/*
 * Derives everything the start form shows and sends. State holds only what the person did: the
 * workflow they chose, the settings they changed and the seeds they picked. The rest is worked out
 * anew on each render from that, the request, the settings and the loaded rows. The steps build on
 * one another: the workflow decides the kind of seed, which decides whether words count and which
 * rows are loaded. The result joins values for display, functions that change the state, and
 * `start`, the argument for `startRun`.
 */
import { useState } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import {
  type AgentRuntime,
  PROVIDER_DEFAULT_RUNTIME,
  providerForRuntime,
} from '../../../../shared/agents/runtimes';
import type { TuningLevel } from '../../../../shared/tuning';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import { resolveSprintMaxTasks } from '../../../../shared/types/sprintBatch';
import type { Workflow } from '../../../../shared/types/workflowRows';
import {
  type HalvoranWorkflowName,
  isHalvoranWorkflowName,
  seedKindOf,
} from '../../../../shared/types/workflows';
import { settleDraft, useDraft } from '../../data/useDraft';
import { useSettings } from '../../data/useSettings';
import type { MenuChoice } from '../../overlays/ChoiceMenu';
import { useRunAgentChoices } from '../../starting/useStartChoices';
import { definitionOf, useVariants } from '../../workflows/workflowsData';
import type { RunRequest } from './runRequest';
import { type SeedGroup, seedGroupOf } from './seedRows';
import { restaffed, type Staffing, staffedLaunch, usualStaffing } from './staffing';
import { useSeedRows } from './useSeedRows';

/** What the person has changed for this run. */
interface Changes {
  /**
   * While this is undefined the form shows the workflow's own level, but the launch is given none.
   */
  tuningLevel?: TuningLevel;
  permissionMode?: PermissionMode;
  /**
   * Held as a whole and not as a partial, because one change can pull the other two along. While
   * undefined, the staffing keeps following the workflow and the settings.
   */
  staffing?: Staffing;
}

export type RunChoices = ReturnType<typeof useRunChoices>;

const WORDS_DRAFT = 'run:words';

/** Everything that a run begins with: as it usually is, and as the person has changed it. */
export function useRunChoices(request: RunRequest, projectId: number, workflows: readonly Workflow[]) {
  const [workflowId, setWorkflowId] = useState(request.workflowId);
  const [changes, setChanges] = useState<Changes>({});
  // Kept by group, so picks survive a switch to another workflow and back. A missing entry means
  // that nobody has touched the group and the suggestions apply; an empty list means that the
  // person wants none.
  const [picked, setPicked] = useState<Partial<Record<SeedGroup, readonly string[]>>>({});
  // What was begun elsewhere is kept there, and whoever came with an idea wants no other.
  const hasSeeds = request.ideaIds ?? request.taskIds ?? request.findingIds;
  // Both this and the draft are called on every render, as hooks must be; the line that sets
  // `words` then uses one pair. Even empty `words` in the request select this one.
  const given = useState(request.words ?? '');
  const draft = useDraft(WORDS_DRAFT);
  const [words, setWords] = request.words === undefined && !hasSeeds ? draft : given;
  const settings = useSettings();
  const agents = useRunAgentChoices();

  const wanted = request.flow ?? flowFor(request);
  // An explicit id wins, then the name that suits the request, then the first in the list. An id
  // that is not in the list simply falls through to the name.
  const workflow = (workflows.find(({ id }) => id === workflowId) ??
    workflows.find(({ name }) => name === wanted) ??
    workflows[0]) as Workflow;
  const definition = definitionOf(workflow);
  const seedKind = seedKindOf(definition);
  const group = seedGroupOf(seedKind);
  // A workflow of the person's own takes whatever they want to tell it.
  const isOwn = !isHalvoranWorkflowName(definition?.id);
  const takesWords = group === 'ideas' || definition?.id === 'launch' || isOwn;
  const pickedHere = group && picked[group];
  const isSingle = seedKind === 'idea';
  // It begins with one thing. The words stay for another time, or until the person goes on writing.
  const ownWords = takesWords && !(isSingle && pickedHere?.length) ? words.trim() : '';

  const { rows, suggested } = useSeedRows(request, projectId, group, ownWords !== '');
  const ids = pickedHere ?? suggested;
  // The seeds follow the order of the rows, not the order of picking. A row with an obstacle is
  // left out even if its id was picked or asked for.
  const seeds = rows.filter(({ id, obstacle }) => !obstacle && ids.includes(id));

  const staffing = changes.staffing ?? usualStaffing(workflow, settings);
  const mostTasks = resolveSprintMaxTasks(
    settings?.sprintMaxTasks ?? {},
    staffing.worker === 'claude-interactive' ? 'interactive' : 'sdk',
  );
  // Undefined until the variants are loaded, which `staffedLaunch` treats as false.
  const takesTurns = useVariants(workflow.id).data?.some(({ status }) => status === 'active');
  // A workflow on 'default' counts as having no wish, so the mode from the settings can apply.
  // Without one there either, the result is 'default' again.
  const usualMode = workflow.permission_mode === 'default' ? undefined : workflow.permission_mode;
  const pick = (next: readonly string[]) => group && setPicked({ ...picked, [group]: next });
  const permissionMode =
    changes.permissionMode ?? usualMode ?? settings?.defaultAgentPermissionMode ?? 'default';

  return {
    workflow,
    seedKind,
    group,
    takesWords,
    isOwn,
    rows,
    seeds,
    words,
    staffing,
    agents,
    permissionMode,
    tuningLevel: changes.tuningLevel ?? workflow.tuning_level,
    /** Why it cannot start like this. */
    obstacle:
      group && seeds.length === 0 && !ownWords
        ? NOTHING_PICKED[group]
        : group === 'tasks' && seeds.length > mostTasks
          ? `A sprint takes ${mostTasks} tasks at most. Settings can change that.`
          : settings?.demoMode
            ? undefined // whatever is installed, a script plays the agents
            : obstacleOf(staffing, agents),
    setWords: (text: string) => {
      setWords(text);
      // For a workflow that begins with a single idea, a pick silences the words. Writing
      // therefore clears the pick, and the words count again.
      if (isSingle) pick([]);
    },
    /** Once the run has begun. Words that it doesn't take stay where they were written. */
    settleWords: () => {
      // Empty when the workflow takes no words or a picked idea took their place; the draft and
      // the requester are then left alone.
      if (!ownWords) return;
      request.onStarted?.();
      settleDraft(WORDS_DRAFT, words);
    },
    chooseWorkflow: ({ id }: Workflow) => {
      setWorkflowId(id);
      // Changes belonged to the workflow that was left. Picks and words stay.
      setChanges({});
    },
    pick,
    change: (change: Omit<Changes, 'staffing'>) => setChanges({ ...changes, ...change }),
    // Starts from the staffing in effect, so the first change builds on the usual one. `change`
    // excludes staffing by its type, so that it passes through `restaffed` here.
    restaff: (change: Partial<Staffing>) => setChanges({ ...changes, staffing: restaffed(staffing, change) }),
    start: {
      projectId,
      workflow,
      seedKind,
      seeds,
      words: ownWords,
      permissionMode,
      tuningLevel: changes.tuningLevel,
      agentRuntime: staffing.worker,
      launch: staffedLaunch(workflow, staffing, { settings, takesTurns }),
    },
  };
}

const NOTHING_PICKED: Record<SeedGroup, string> = {
  ideas: 'Pick an idea, or write one.',
  tasks: 'Pick a task.',
  findings: 'Pick a finding.',
};

/**
 * Tasks win over findings if both are given, and a request with only ideas, or with nothing, gets
 * the planner. An empty list counts as given.
 */
function flowFor({ taskIds, findingIds }: RunRequest): HalvoranWorkflowName {
  if (taskIds) return 'sprint';
  return findingIds ? 'compound' : 'planner';
}

function obstacleOf(
  { worker, checker }: Staffing,
  agents: readonly MenuChoice<AgentRuntime>[],
): string | undefined {
  // The worker comes first, so its trouble is the one reported when both have some. The checker is
  // only a provider and is tested through that provider's default runtime.
  for (const runtime of [worker, PROVIDER_DEFAULT_RUNTIME[checker]]) {
    const agent = agents.find(({ id }) => id === runtime);
    const name = AGENT_PROVIDER_LABELS[providerForRuntime(runtime)];
    // A runtime missing from the choices is taken as switched off; one that is listed but disabled
    // brings its own reason.
    if (!agent) return `${name} is switched off in the settings.`;
    if (agent.disabledBecause) return `${name} cannot start. ${agent.disabledBecause}`;
  }
  return undefined;
}
