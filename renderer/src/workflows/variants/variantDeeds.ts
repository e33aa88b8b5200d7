/*
 * Carries out what a person does to a workflow's variants. Each change goes to the main process as
 * a mutation, and the workflow data is read again once that has succeeded, so a failed mutation
 * rejects before any reading. Creating, archiving and deleting also move the person to a tab that
 * fits.
 */
import type { WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import { mainProcess } from '../../data/mainProcess';
import { goTo } from '../../frame/journey';
import { attempt, showToast } from '../../overlays/toastMessages';
import { readWorkflowsAgain } from '../workflowsData';

const { variants } = mainProcess;
type Update = Omit<Parameters<typeof variants.update.mutate>[0], 'variantId'>;

export const openVariant = (workflowId: string, variantId?: string): void =>
  goTo({ view: 'workflows', item: workflowId, tab: variantId });

/** Begins as a copy of what the workflow runs now. */
export async function addVariant(workflowId: string, taken: readonly WorkflowVariantRow[]): Promise<void> {
  let number = taken.length + 1;
  // Counting up passes labels already in use: if only "Variant 2" is left, the count gives 2,
  // which is taken, so the new one becomes "Variant 3".
  while (taken.some(({ label }) => label === `Variant ${number}`)) number += 1;
  const { id } = await variants.create.mutate({ workflowId, label: `Variant ${number}` });
  await readWorkflowsAgain();
  openVariant(workflowId, id);
}

export const changeVariant = ({ id: variantId }: WorkflowVariantRow, update: Update): Promise<void> =>
  changed(variants.update.mutate({ variantId, ...update }));

export const takeTurns = ({ id: variantId }: WorkflowVariantRow, isOn: boolean): Promise<void> =>
  changed(variants.setStatus.mutate({ variantId, status: isOn ? 'active' : 'paused' }));

export const changeBaseline = (
  workflowId: string,
  change: { inRotation?: boolean; weight?: number },
): Promise<void> => changed(variants.setBaselineRotation.mutate({ workflowId, ...change }));

export async function archiveVariant(variant: WorkflowVariantRow): Promise<void> {
  openVariant(variant.workflow_id);
  await setVariantArchived(variant, true);
  showToast({
    text: `${variant.label} is put away.`,
    // Undo only clears the archived mark; the person stays on the workflow's tab.
    undo: () => attempt(() => setVariantArchived(variant, false)),
  });
}

export const setVariantArchived = ({ id: variantId }: WorkflowVariantRow, archived: boolean): Promise<void> =>
  changed(variants.setArchived.mutate({ variantId, archived }));

export async function deleteVariant({ id: variantId, workflow_id }: WorkflowVariantRow): Promise<void> {
  await variants.delete.mutate({ variantId });
  // Leaves the deleted variant's tab before the list is read again without it.
  openVariant(workflow_id);
  await readWorkflowsAgain();
}

async function changed(change: Promise<unknown>): Promise<void> {
  await change;
  await readWorkflowsAgain();
}
