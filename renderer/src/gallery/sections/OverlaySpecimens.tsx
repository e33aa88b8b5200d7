/*
 * Shows actions, menus, a choice, toasts and the start dialog with sample data. The two action
 * constants are shared by the buttons and the menu, so that one definition is seen in both forms.
 * What is picked or typed lives in local React state, and no handler here reaches beyond toasts
 * and that state. SampleStart is exported and leaves it to its caller whether the dialog is open.
 */
import { Paperclip, Route } from 'lucide-react';
import { useState } from 'react';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { Button } from '../../components/basics/Button';
import { StartDialog, StartOption } from '../../components/start/StartDialog';
import { ActionMenu } from '../../overlays/ActionMenu';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { showToast } from '../../overlays/toastMessages';
import { Specimen } from '../Specimen';
import { agents, efforts, models, permissions } from '../samples';

export function OverlaySpecimens() {
  return (
    <>
      <Menus />
      <Starting />
    </>
  );
}

const archive: Action = {
  id: 'sample.archive',
  label: 'Archive',
  keys: 'e',
  // Nothing is archived: the run only shows a toast, and its undo shows a second one that has no
  // undo of its own.
  run: () =>
    showToast({ text: 'Archived “Try server-sent events”', undo: () => showToast({ text: 'It is back' }) }),
};

const push: Action = {
  id: 'sample.push',
  label: 'Push the branch',
  // The reason is returned on every call, so this sample never becomes available and its empty run
  // is only there to complete the action.
  disabledBecause: () => 'There is nothing to push.',
  run: () => {},
};

function Menus() {
  // The union is written out by hand here, while SampleStart takes its type from the samples, so a
  // change to the ids in models has to be checked here too.
  const [model, setModel] = useState<'opus' | 'sonnet'>('opus');
  return (
    <Specimen label="One action as button and menu item; a choice; a toast with “Undo”">
      <div className="row-x">
        <ActionButton action={archive} />
        <ActionButton action={push} />
        <ActionMenu label="More" actions={[archive, push]} />
        <ChoiceMenu label="Model" choices={models} value={model} onChange={setModel} />
      </div>
    </Specimen>
  );
}

const others: readonly Action[] = [
  { id: 'sample.attach', label: 'Attach', icon: Paperclip, run: () => {} },
  { id: 'sample.workflow', label: 'As a workflow', icon: Route, run: () => {} },
];

function Starting() {
  // SampleStart stays mounted while the dialog is closed, because only isOpen changes. A draft or
  // choice made in it is therefore still there when it is opened again.
  const [isOpen, setOpen] = useState(false);
  return (
    <Specimen label="The start field, opened">
      <Button onClick={() => setOpen(true)}>Open the dialog</Button>
      <SampleStart isOpen={isOpen} onClose={() => setOpen(false)} />
    </Specimen>
  );
}

/**
 * Starting and closing come to the same here: onStart, onStartAndStay and onClose all call the
 * caller's onClose, and no agent is begun.
 */
export function SampleStart({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const [draft, setDraft] = useState(
    'Let passengers change the language on the ticket page. Keep the choice for their next visit.',
  );
  // The type is looked up from the entries of the sample list, as for the three states below, so
  // the start value and the setter given to StartOption follow the ids of that list.
  const [agent, setAgent] = useState<(typeof agents)[number]['id']>('claude');
  const [model, setModel] = useState<(typeof models)[number]['id']>('opus');
  const [effort, setEffort] = useState<(typeof efforts)[number]['id']>('high');
  const [permission, setPermission] = useState<(typeof permissions)[number]['id']>('ask');
  return (
    <StartDialog
      isOpen={isOpen}
      onClose={onClose}
      draft={draft}
      onWrite={setDraft}
      others={others}
      onStart={onClose}
      onStartAndStay={onClose}
      options={
        <>
          <StartOption label="Agent" choices={agents} value={agent} onChange={setAgent} />
          <StartOption label="Model" choices={models} value={model} onChange={setModel} />
          <StartOption label="Effort" choices={efforts} value={effort} onChange={setEffort} />
          <StartOption label="Permission" choices={permissions} value={permission} onChange={setPermission} />
        </>
      }
    />
  );
}
