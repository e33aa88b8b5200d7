/*
 * Puts a workflow into the DefinitionEditor and surrounds it with what can be done to the workflow
 * as a whole: starting, copying, resetting, putting away, deleting, and choosing its level and
 * mix. The name decides whether it is a shipped one, and much of the rest follows from that.
 * Copying and deleting first ask something above the route, and asked holds which of the two is
 * open, so they cannot both be. The other deeds run at once through attempt.
 */
import { Archive, Copy, Play, Trash2, Undo2 } from 'lucide-react';
import { useState } from 'react';
import {
  applyRuntimeMix,
  DEFAULT_RUNTIME_MIX,
  resolveEffectiveDefinitionWithMix,
} from '../../../shared/tuning';
import type { Workflow } from '../../../shared/types/workflowRows';
import {
  hasCustomSpecSlot,
  isHalvoranWorkflowName,
  type WorkflowDefinition,
} from '../../../shared/types/workflows';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { EntryLine } from '../components/basics/EntryLine';
import { Segments } from '../components/basics/Segments';
import { useDraft } from '../data/useDraft';
import { goTo } from '../frame/journey';
import { SheetHead } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { openRunStart } from '../runs/starting/runRequest';
import { DefinitionEditor } from './DefinitionEditor';
import { addWorkflow, archiveWorkflow, chooseLevel, resetWorkflow, saveWorkflow } from './deeds';
import { LEVELS } from './levels';
import { MixChoice } from './MixChoice';
import { nameOf } from './names';
import { BaselineTurns } from './variants/Turns';
import { WorkflowDeletion } from './WorkflowDeletion';
import { WorkflowsButton } from './WorkflowsButton';

interface WorkflowSheetProps {
  workflow: Workflow;
  project: { id: number; name: string };
  definition: WorkflowDefinition;
}

/** A workflow as it runs at its level. */
export function WorkflowSheet({ workflow, project, definition }: WorkflowSheetProps) {
  const { id, name, spec_json, tuning_level: level, runtime_mix } = workflow;
  const [asked, ask] = useState<'copy' | 'delete'>();
  const isShipped = isHalvoranWorkflowName(name);
  const mix = runtime_mix ?? DEFAULT_RUNTIME_MIX;
  // The level is part of the key, so changes begun at one level do not turn up as the draft of
  // another.
  const draftKey = `workflow:${id}:${level}`;
  // Read under the same key that the editor gets, so that changes not yet saved there hold back
  // the start here. A run would otherwise begin without them.
  const [draft] = useDraft(draftKey);

  const start: Action = {
    id: 'workflows.start',
    label: 'Start it',
    icon: Play,
    disabledBecause: () => (draft ? 'Save or discard your changes first.' : undefined),
    run: () => openRunStart({ workflowId: id }),
  };
  const copy: Action = {
    id: 'workflows.duplicate',
    label: 'Duplicate',
    icon: Copy,
    run: () => ask('copy'),
  };
  const reset: Action = {
    id: 'workflows.reset',
    label: 'Reset to built-in',
    icon: Undo2,
    run: () => attempt(() => resetWorkflow(workflow)),
  };
  const archive: Action = {
    id: 'workflows.archive',
    label: 'Put away',
    icon: Archive,
    run: () => attempt(() => archiveWorkflow(workflow)),
  };
  const remove: Action = { id: 'workflows.delete', label: 'Delete', icon: Trash2, run: () => ask('delete') };
  const isOwn = hasCustomSpecSlot(spec_json);
  // A shipped workflow that belongs to no project can be neither put away nor deleted. A shipped
  // name with a project_id can be, and so can the person's own workflows.
  const isReserved = isShipped && workflow.project_id === null;
  // Resetting needs something to go back to and something to give up: a shipped workflow with a
  // custom slot in its spec_json.
  const actions = [copy, ...(isShipped && isOwn ? [reset] : []), ...(isReserved ? [] : [archive, remove])];
  useActions(actions);

  // The level custom is offered only when the custom slot is there. A workflow that is put away
  // has no start button, though the menu stays.
  const head = (
    <SheetHead title={nameOf(workflow)} back={<WorkflowsButton />}>
      {isShipped && (
        <Segments
          label="Care"
          options={LEVELS.filter((one) => one.id !== 'custom' || isOwn)}
          value={level}
          onChange={(chosen) => void attempt(() => chooseLevel(workflow, chosen))}
        />
      )}
      {!workflow.archived_at && <ActionButton action={start} isSmall />}
      <ActionMenu label="More" actions={actions} />
    </SheetHead>
  );
  // The default mix needs no routing, so routed is passed only for a shipped workflow with another
  // one. The consequence differs because saving at a level other than custom makes the person's
  // own version and leaves that level as it was.
  return (
    <DefinitionEditor
      projectId={project.id}
      saved={definition}
      draftKey={draftKey}
      isShared={workflow.project_id === null}
      routed={
        isShipped && mix !== DEFAULT_RUNTIME_MIX ? (draft) => applyRuntimeMix(draft, name, mix) : undefined
      }
      consequence={
        isShipped && level !== 'custom'
          ? `It becomes your own ${nameOf(workflow)}. The levels and runs under way stay as they are.`
          : 'Runs under way keep the steps they began with.'
      }
      onSave={(draft) => saveWorkflow(workflow, draft)}
      head={head}
    >
      {asked === 'copy' && (
        <EntryLine
          label="Name of the copy"
          draftKey={`copy:${id}`}
          hasFocus
          onAdd={async (copyName) => {
            // The copy takes the steps as they run, with level and mix worked in, because its new
            // name has no mix to choose. It is made from what is stored, not from an unsaved
            // draft. The shown definition steps in when nothing can be resolved.
            const runs = resolveEffectiveDefinitionWithMix(name, spec_json, level, mix) ?? definition;
            await addWorkflow(project.id, copyName, runs);
            ask(undefined);
          }}
          onClose={() => ask(undefined)}
        />
      )}
      {asked === 'delete' && (
        <WorkflowDeletion
          workflow={workflow}
          onClose={() => ask(undefined)}
          onDeleted={() => goTo({ view: 'workflows' })}
        />
      )}
      <div className="row-x dials">
        {isShipped && <MixChoice workflow={workflow} />}
        <BaselineTurns workflow={workflow} />
      </div>
    </DefinitionEditor>
  );
}
