/*
 * Shows one variant of a workflow: the editor for its steps, a menu to rename, archive or delete
 * it, and dials for its turns and for what it runs on. Steps are edited as a draft, under a key
 * made from the variant's id, and reach changeVariant through checked when they are saved. The
 * dials and the menu act on the variant directly, apart from that draft. Renaming and deleting
 * first open a dialog or a question, whereas archiving starts at once.
 */
import { Archive, PenLine, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { providerForRuntime } from '../../../../shared/agents/runtimes';
import type { Workflow, WorkflowVariantRow } from '../../../../shared/types/workflowRows';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Confirmation } from '../../components/asks/Confirmation';
import { SheetHead } from '../../frame/Sheet';
import { ActionMenu } from '../../overlays/ActionMenu';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { Dialog } from '../../overlays/Dialog';
import { RenameForm } from '../../overlays/RenameForm';
import { attempt } from '../../overlays/toastMessages';
import { AUTO, useModelChoices } from '../../sessions/agentChoices';
import { useRunAgentChoices } from '../../starting/useStartChoices';
import { DefinitionEditor } from '../DefinitionEditor';
import { checked } from '../definition/refusals';
import { WorkflowsButton } from '../WorkflowsButton';
import { VariantTurns } from './Turns';
import { archiveVariant, changeVariant, deleteVariant } from './variantDeeds';

interface VariantSheetProps {
  workflow: Workflow;
  variant: WorkflowVariantRow;
  definition: WorkflowDefinition;
  projectId: number;
}

/** Another way to run a workflow, with steps of its own. */
export function VariantSheet({ workflow, variant, definition, projectId }: VariantSheetProps) {
  // One value for both, so the rename dialog and the delete question cannot be open together;
  // undefined means neither.
  const [asked, ask] = useState<'rename' | 'delete'>();
  // The same list feeds the menu in the head and useActions, so each action is described only
  // once.
  const actions: Action[] = [
    { id: 'workflows.renameVariant', label: 'Rename', icon: PenLine, run: () => ask('rename') },
    {
      id: 'workflows.archiveVariant',
      label: 'Put away',
      icon: Archive,
      // Needs no question first, unlike deleting, which removes the steps for good.
      run: () => attempt(() => archiveVariant(variant)),
    },
    { id: 'workflows.deleteVariant', label: 'Delete', icon: Trash2, run: () => ask('delete') },
  ];
  useActions(actions);
  const done = () => ask(undefined);
  return (
    <DefinitionEditor
      projectId={projectId}
      saved={definition}
      draftKey={`variant:${variant.id}`}
      isShared={workflow.project_id === null}
      consequence="Runs under way keep the steps they began with."
      onSave={(draft) => changeVariant(variant, { definition: checked(draft) })}
      head={
        <SheetHead title={variant.label} back={<WorkflowsButton />}>
          <ActionMenu label="More" actions={actions} />
        </SheetHead>
      }
    >
      <Dialog label="Rename the variant" className="narrow" isOpen={asked === 'rename'} onClose={done}>
        <RenameForm
          name={variant.label}
          onRename={(label) => changeVariant(variant, { label })}
          onClose={done}
        />
      </Dialog>
      {asked === 'delete' && (
        <Confirmation
          question={`Delete ${variant.label}?`}
          confirm="Delete it"
          keep="Keep it"
          onConfirm={() => {
            // The question closes before the deletion starts and does not wait for its outcome; a
            // failure is left to attempt.
            done();
            void attempt(() => deleteVariant(variant));
          }}
          onKeep={done}
        >
          Its steps are gone for good.
        </Confirmation>
      )}
      <div className="row-x dials">
        <VariantTurns workflow={workflow} variant={variant} />
        <RunsOn variant={variant} />
      </div>
    </DefinitionEditor>
  );
}

/** For agents of whom neither the steps nor the project say anything. */
function RunsOn({ variant }: { variant: WorkflowVariantRow }) {
  // Either may be null, which means that the variant leaves the choice open. The menus show that
  // as their first entry.
  const { agent_runtime: runtime, model } = variant;
  const agents = useRunAgentChoices(runtime);
  // Without a runtime of its own, the variant is offered the models of claude.
  const models = useModelChoices(runtime ? providerForRuntime(runtime) : 'claude');
  // The type is taken from the second parameter of changeVariant, so it follows that function. A
  // cleared value is sent as null, not undefined. Choosing another runtime also sets model to null
  // in the same update, because the old model was picked from the list of the former provider.
  const change = (update: Parameters<typeof changeVariant>[1]) =>
    void attempt(() => changeVariant(variant, update));
  return (
    <span className="dial">
      <span className="dim">Runs on</span>
      <ChoiceMenu
        label="Runs on"
        choices={[{ id: AUTO, label: 'What the run uses' }, ...agents]}
        value={runtime ?? AUTO}
        onChange={(id) => change({ agentRuntime: id === AUTO ? null : id, model: null })}
      />
      <ChoiceMenu
        label="Model"
        choices={[{ id: '', label: 'Its usual model' }, ...models]}
        value={model ?? ''}
        onChange={(id) => change({ model: id || null })}
      />
    </span>
  );
}
