/*
 * Asks before a workflow is deleted, and reports back through onDeleted only when the deletion has
 * succeeded.
 */
import type { Workflow } from '../../../shared/types/workflowRows';
import { Confirmation } from '../components/asks/Confirmation';
import { attempt } from '../overlays/toastMessages';
import { deleteWorkflow } from './deeds';
import { nameOf } from './names';

interface WorkflowDeletionProps {
  workflow: Workflow;
  /** The person has decided, either way. */
  onClose: () => void;
  onDeleted?: () => void;
}

export function WorkflowDeletion({ workflow, onClose, onDeleted }: WorkflowDeletionProps) {
  const remove = async () => {
    // The question closes before the deletion starts, so onClose tells nothing about the outcome.
    // If deleteWorkflow throws, onDeleted is skipped and the error goes to attempt.
    onClose();
    await deleteWorkflow(workflow);
    onDeleted?.();
  };
  return (
    <Confirmation
      question={`Delete ${nameOf(workflow)}?`}
      confirm="Delete it"
      keep="Keep it"
      onConfirm={() => void attempt(remove)}
      onKeep={onClose}
    >
      Its steps and its variants are gone for good.
    </Confirmation>
  );
}
