/*
 * Edits the definition of a workflow as a draft, with the route of steps, the side of the open
 * step, and a foot for saving that shows once something has changed. The route and the side hand
 * whole new definitions to edit, and refusals, differences and the open step are worked out from
 * the draft on each render. Saving passes the draft to onSave and settles it afterwards. Which
 * step is open is kept apart from the definition, as an address.
 */
import { Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { WorkflowDefinition } from '../../../shared/types/workflows';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { useAgents } from '../agents/agentsData';
import { Button } from '../components/basics/Button';
import { EntryLine } from '../components/basics/EntryLine';
import { UnsavedWork } from '../components/documents/UnsavedWork';
import { counted } from '../components/words';
import { reasonOf } from '../data/answers';
import { Sheet } from '../frame/Sheet';
import { changeInWords, partsOf, putBack } from './definition/comparison';
import { completed, useDefinitionDraft } from './definition/draft';
import {
  addressesOf,
  addStep,
  type FoundStep,
  findStep,
  isSameStep,
  type StepAddress,
} from './definition/edits';
import { type Refusal, refusalsOf } from './definition/refusals';
import { Route } from './route/Route';
import { StepSide } from './side/StepSide';

interface DefinitionEditorProps {
  projectId: number;
  saved: WorkflowDefinition;
  draftKey: string;
  /** Every project runs it, so it can use only agents that all of them have. */
  isShared: boolean;
  /** Where providers are chosen for the whole workflow: the definition with them. */
  routed?: (definition: WorkflowDefinition) => WorkflowDefinition;
  /** What saving means. */
  consequence: string;
  onSave: (definition: WorkflowDefinition) => Promise<unknown>;
  head: ReactNode;
  /** Above the route. */
  children: ReactNode;
}

/** The route of steps, and all there is to the open one. Nothing holds before it is saved. */
export function DefinitionEditor(props: DefinitionEditorProps) {
  const { projectId, draftKey, isShared, routed, consequence, onSave, head, children } = props;
  const saved = completed(props.saved);
  const { draft, isChanged, change, discard, settle } = useDefinitionDraft(draftKey, saved);
  const { open, choose, chooseInstead } = useOpenStep(draft);
  const [failure, setFailure] = useState<string>();
  // For a shared workflow the custom agents are left out. Until the agents are loaded the list is
  // empty.
  const agents = (useAgents(projectId).data ?? []).filter(({ isCustom }) => !isShared || !isCustom);
  const refusals = refusalsOf(draft);
  const obstacle = whyNotSaved(refusals);
  const parts = partsOf(draft, saved);

  const edit = (next: WorkflowDefinition) => {
    // The reason for the last failed save no longer fits once the draft is another.
    setFailure(undefined);
    change(next);
  };
  const saving: Action = {
    id: 'workflows.save',
    label: 'Save the workflow',
    keys: 'mod+s',
    disabledBecause: () => obstacle,
    run: async () => {
      try {
        await onSave(draft);
        // Reached only when onSave succeeded. After a failure the draft stays unsettled, and the
        // foot shows the reason in place of the consequence.
        settle();
      } catch (error) {
        setFailure(reasonOf(error));
      }
    },
  };
  // The shortcut is registered only while there is something to save.
  useActions(isChanged ? [saving] : []);

  const foot = isChanged && (
    <UnsavedWork
      what={changeInWords(parts)}
      disabledBecause={obstacle}
      onSave={() => void saving.run()}
      onDiscard={discard}
    >
      {failure ?? consequence}
    </UnsavedWork>
  );
  // What routed returns is handed on for display beside the draft. Adding a step, putting one back
  // and saving start from the plain draft, so the providers chosen for the whole workflow are not
  // written into its steps on the way.
  return (
    <Sheet head={head} foot={foot}>
      <div className="split workflow">
        <div className="route">
          {children}
          <Route
            parts={parts}
            definition={routed?.(draft) ?? draft}
            agents={agents}
            refusals={refusals}
            open={open}
            onOpen={choose}
            onPutBack={(stepId) => edit(putBack(parts, draft, stepId))}
          />
          {open && (
            <NewStep
              draftKey={`${draftKey}:step`}
              before={findStep(draft, open)}
              onAdd={(name) => {
                // addStep returns the new definition together with the address of the new step, so
                // that the step can be opened at once.
                const added = addStep(draft, open, name);
                edit(added.definition);
                choose(added.address);
              }}
            />
          )}
        </div>
        {open && (
          <StepSide
            address={open}
            definition={draft}
            routed={routed?.(draft)}
            agents={agents}
            refusals={refusals}
            onChange={edit}
            onRemove={(next) => {
              // The position of the open step still counts in the definition before the removal,
              // which is how its successor is found in the next one.
              chooseInstead(next);
              edit(next);
            }}
          />
        )}
      </div>
    </Sheet>
  );
}

/**
 * Remembers an address and looks up its position anew on each render. With nothing chosen yet, or
 * a chosen step that is gone, findIndex gives -1 and Math.max makes it 0, so the first step is
 * open. A definition without steps leaves open undefined, and the editor then shows neither the
 * side nor the button for a new step.
 */
function useOpenStep(definition: WorkflowDefinition) {
  const [chosen, choose] = useState<StepAddress>();
  const addresses = addressesOf(definition);
  const index = Math.max(
    0,
    addresses.findIndex((address) => isSameStep(address, chosen)),
  );
  const walk = (by: number, key: string): Action => ({
    id: `workflows.${key}`,
    label: by > 0 ? 'The next step' : 'The step before',
    keys: key,
    isOnlyKey: true,
    // The walk stops at both ends and does not wrap: at index 0, k looks up addresses[-1], finds
    // nothing and chooses the open step again.
    run: () => choose(addresses[index + by] ?? addresses[index]),
  });
  useActions([walk(1, 'j'), walk(-1, 'k')]);
  return {
    open: addresses[index],
    choose,
    /** The open step is gone from `next`, and whatever took its place is open. */
    chooseInstead: (next: WorkflowDefinition) => {
      const left = addressesOf(next);
      // Of steps 0 to 3, removing step 1 opens the former step 2, now at 1. Removing step 3 leaves
      // left[3] missing, so the last one left is opened.
      choose(left[index] ?? left.at(-1));
    },
  };
}

interface NewStepProps {
  draftKey: string;
  /** It comes right behind this one. */
  before: FoundStep | null;
  onAdd: (name: string) => void;
}

function NewStep({ draftKey, before, onAdd }: NewStepProps) {
  // Three states: undefined is never opened, true is open, false is closed again. A button that
  // merely appears with the page therefore does not pull the focus to itself.
  const [isOpen, setOpen] = useState<boolean>();
  if (!isOpen) {
    const wasOpen = isOpen === false; // then it takes the focus back
    return (
      <Button
        autoFocus={wasOpen}
        look="bare"
        isSmall
        icon={Plus}
        className="add"
        onClick={() => setOpen(true)}
      >
        Add a step
      </Button>
    );
  }
  return (
    <EntryLine
      label={`A step after “${(before?.inner ?? before?.step)?.name}”`}
      draftKey={draftKey}
      hasFocus
      onAdd={async (name) => {
        onAdd(name);
        setOpen(false);
      }}
      onClose={() => setOpen(false)}
    />
  );
}

/** "Fix 2 steps to save" */
function whyNotSaved(refusals: readonly Refusal[]): string | undefined {
  if (refusals.length === 0) return undefined;
  // A Set tells objects apart by identity, so the addresses are compared as text. Three refusals,
  // two of them at the same step, count as 2 steps.
  const steps = new Set(refusals.map(({ address }) => JSON.stringify(address))).size;
  return `Fix ${counted(steps, 'step')} to save`;
}
