/*
 * Carries out what a person does to a workflow: each deed sends a mutation to the main process and
 * then reads the workflows again, so the screen follows what was stored. Deeds on an existing
 * workflow do this through `changed`; adding one does it by hand, because it needs the new id to
 * open it. Saving, resetting and archiving also offer an undo, built from the row that the caller
 * passed in, so that row must show the state before the deed.
 */
import type { RuntimeMix, TuningLevel } from '../../../shared/tuning';
import type { Workflow } from '../../../shared/types/workflowRows';
import {
  hasCustomSpecSlot,
  parseWorkflowDefinition,
  type WorkflowDefinition,
  workflowNameIssue,
} from '../../../shared/types/workflows';
import { mainProcess } from '../data/mainProcess';
import { goTo } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';
import { completed } from './definition/draft';
import { checked } from './definition/refusals';
import { nameOf } from './names';
import { readWorkflowsAgain } from './workflowsData';

const { workflows } = mainProcess;

export const openWorkflow = (workflowId: string): void => goTo({ view: 'workflows', item: workflowId });

/**
 * The last step's `loopback` holds the id of the first, and both stand in one phase, so the two
 * ids have to be changed together.
 */
const FIRST_DEFINITION: WorkflowDefinition = {
  id: 'own',
  phases: [
    {
      id: 'work',
      label: 'Work',
      color: '#2f8f6b',
      steps: [
        {
          id: 'first-step',
          name: 'Do the work',
          agent: 'implement',
          mcps: [],
          retries: 1,
          desc: 'Do what this run was started for.',
        },
        {
          id: 'last-step',
          name: 'Is it right?',
          agent: 'human',
          human: true,
          mcps: [],
          retries: 0,
          loopback: 'first-step',
          desc: 'Say what was done, and ask whether it is right.',
        },
      ],
    },
  ],
};

/** A copy of `definition`, or a beginning. */
export async function addWorkflow(
  projectId: number,
  name: string,
  definition: WorkflowDefinition = FIRST_DEFINITION,
): Promise<void> {
  const issue = workflowNameIssue(name);
  if (issue) throw new Error(issue);
  // `checked` runs while the argument is built, so a refused definition throws before anything is
  // created.
  const { id } = await workflows.createCustom.mutate({ projectId, name, definition: checked(definition) });
  await readWorkflowsAgain();
  openWorkflow(id);
}

export const chooseLevel = ({ id: workflowId }: Workflow, tuningLevel: TuningLevel): Promise<void> =>
  changed(workflows.setTuningLevel.mutate({ workflowId, tuningLevel }));

export const chooseMix = ({ id: workflowId }: Workflow, runtimeMix: RuntimeMix): Promise<void> =>
  changed(workflows.setRuntimeMix.mutate({ workflowId, runtimeMix }));

/** A shipped one runs it as the person's own from now on. One that was their own before gives way to it. */
export async function saveWorkflow(workflow: Workflow, definition: WorkflowDefinition): Promise<void> {
  await changed(workflows.updateSpec.mutate({ workflowId: workflow.id, definition: checked(definition) }));
  // `workflow` is still the row from before the save. At level "custom" the person only went on
  // editing their own, and without a custom slot nothing was replaced, so neither case needs a
  // toast. A row at "standard" that also holds an own definition gets one.
  if (workflow.tuning_level === 'custom' || !hasCustomSpecSlot(workflow.spec_json)) return;
  showToast({
    text: `This is your own ${nameOf(workflow)} now, in place of the one you had.`,
    undo: () => attempt(() => restore(workflow)),
  });
}

export async function resetWorkflow(workflow: Workflow): Promise<void> {
  await changed(workflows.resetSpec.mutate({ workflowId: workflow.id }));
  showToast({
    text: `${nameOf(workflow)} is as it came again.`,
    undo: () => attempt(() => restore(workflow)),
  });
}

/** With the definition and the level that it had. */
async function restore({ id: workflowId, spec_json, tuning_level }: Workflow): Promise<void> {
  // If the stored definition cannot be parsed, only the level is put back. `completed` fills in
  // missing `mcps` and `retries`, so that an older definition is not refused for lacking them.
  const before = parseWorkflowDefinition(spec_json);
  if (before) await workflows.updateSpec.mutate({ workflowId, definition: checked(completed(before)) });
  // The level goes last, because saving a definition makes the workflow run as the person's own.
  // Only this second mutation goes through `changed`, so the list is read once, after both.
  await changed(workflows.setTuningLevel.mutate({ workflowId, tuningLevel: tuning_level }));
}

export async function archiveWorkflow(workflow: Workflow): Promise<void> {
  // A failure here throws, so the person stays on the workflow and sees no toast.
  await setArchived(workflow, true);
  goTo({ view: 'workflows' });
  showToast({
    text: `${nameOf(workflow)} is put away.`,
    undo: () => attempt(() => setArchived(workflow, false)),
  });
}

export const setArchived = ({ id: workflowId }: Workflow, archived: boolean): Promise<void> =>
  changed(workflows.setArchived.mutate({ workflowId, archived }));

export const deleteWorkflow = ({ id: workflowId }: Workflow): Promise<void> =>
  changed(workflows.delete.mutate({ workflowId }));

/**
 * The mutation is already under way when it arrives here. If it rejects, the list is not read
 * again and the error goes on to the caller.
 */
async function changed(change: Promise<unknown>): Promise<void> {
  await change;
  await readWorkflowsAgain();
}
