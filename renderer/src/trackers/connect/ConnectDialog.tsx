/*
 * Shows the dialog that connects a project to a tracker, as one form whose steps stand in a fixed
 * order. What was chosen lives in the draft from useConnecting; the dialog hands each step its
 * part of the draft and passes changes back to it. Submitting the form goes on from the open step,
 * so the main button and a submit by keyboard take the same path. The functions below the
 * component turn the draft into the sentences beside the steps and in the foot.
 */
import type { FormEvent } from 'react';
import type { ListedProject } from '../../../../shared/types/project';
import {
  type ConnectionSummary,
  providerNeedsSecret,
  TRACKER_NAMES,
  TRACKER_PROVIDERS,
} from '../../../../shared/types/trackerSync';
import { Button } from '../../components/basics/Button';
import { Segments } from '../../components/basics/Segments';
import { counted } from '../../components/words';
import { Dialog } from '../../overlays/Dialog';
import { StateColumns } from '../columns';
import { useConnections } from '../connections';
import { CrossingSwitches } from '../crossings';
import { AccessStep } from './AccessStep';
import { countBy, decide } from './arriving';
import { connecting } from './opened';
import { PairsStep } from './PairsStep';
import { SourceStep } from './SourceStep';
import { Step, type StepProps } from './Step';
import { STEPS, type StepId, useConnecting } from './useConnecting';

/**
 * The dialog is drawn as open without a condition, so closing it means emptying the value that
 * names the project.
 */
const close = () => connecting.set(undefined);

/** One step after the other; those that are done fold into a line. */
export function ConnectDialog({ project }: { project: ListedProject }) {
  const { data: connections = [] } = useConnections(project.id);
  const draft = useConnecting(project.id);
  const { provider, name, step, access, scope, chosen, pairs, linked, crossings, isBusy } = draft;
  // Both the accounts offered for reuse and the sources marked as connected come from this list,
  // so connections of other trackers must not be in it.
  const ofTracker = connections.filter((connection) => connection.provider === provider);
  const title = `Connect ${name} to ${project.name}`;
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // The draft looks at whyNotOn once more, so a submit that does not come from the button is
    // held back too.
    draft.goOn();
  };

  const stateOf = (id: StepId): StepProps['state'] => {
    // While 'states' (place 2) is open, 'access' gives 0 - 2 = -2 and is done, 'states' gives 0
    // and is open, and 'crossings' gives 4 - 2 = 2 and is still to come.
    const way = STEPS.indexOf(id) - STEPS.indexOf(step);
    return way < 0 ? 'done' : way === 0 ? 'now' : 'later';
  };
  // All steps get the same refusal, but Step shows it in the open one alone.
  const shared = (id: StepId) => ({
    state: stateOf(id),
    refusal: draft.refusal,
    // Going back moves the step and nothing else, so the choices made further on are kept. The
    // pairs are looked for again when the states step is passed.
    onChange: () => draft.setStep(id),
  });
  // Making a workspace is offered only while a refusal stands; the next attempt clears the refusal
  // and with it the offer. The pairs step is fixed when there are no pairs, so it gets no button
  // to return to it.
  return (
    <Dialog label={title} className="connecting" isOpen staysOpen onClose={close}>
      <form onSubmit={submit}>
        <header className="dialog-head">
          <h2 className="title cut grow">{title}</h2>
          <Segments
            label="Tracker"
            options={TRACKER_PROVIDERS.map((id) => ({ id, label: TRACKER_NAMES[id] }))}
            value={provider}
            onChange={draft.turnTo}
          />
        </header>
        <ol className="steps">
          <Step
            {...shared('access')}
            title={
              providerNeedsSecret(provider) ? ['Your key', 'Your key works'] : ['The folder', 'It is there']
            }
            about={access && `${access.actorLabel} in ${access.workspaceName}.`}
          >
            <AccessStep
              provider={provider}
              entry={draft.entry}
              known={accountsIn(ofTracker)}
              onChange={draft.setEntry}
              onReuse={draft.reuse}
              onMake={draft.refusal === undefined ? undefined : draft.makeWorkspace}
            />
          </Step>
          <Step
            {...shared('source')}
            title={['Which part, and which issues', scope?.group.sourceLabel ?? '']}
            about={scope && `${counted(scope.issues.length, 'issue')}, ${WHICH[chosen.mode]}.`}
          >
            <SourceStep
              sections={access?.sections ?? []}
              connections={ofTracker}
              scope={scope}
              chosen={chosen}
              onPick={draft.pick}
              onChoose={draft.setChosen}
            />
          </Step>
          <Step
            {...shared('states')}
            title={['States and columns', counted(scope?.states.length ?? 0, 'state')]}
            about={fateOf(draft)}
          >
            <StateColumns
              name={name}
              states={scope?.states ?? []}
              chosen={draft.columns}
              counts={countBy(scope?.issues ?? [], ({ stateId }) => stateId)}
              onChange={draft.setColumns}
            />
          </Step>
          <Step
            {...shared('pairs')}
            isFixed={pairs.length === 0}
            title={[
              step === 'pairs'
                ? `${counted(pairs.length, 'issue')} look${pairs.length === 1 ? 's' : ''} like things you already have`
                : 'What you already have',
              linked.length > 0
                ? `${counted(linked.length, 'issue')} you already have`
                : 'Nothing you already have',
            ]}
            about={
              step === 'pairs' &&
              'The same thing is linked and stays one. Otherwise it arrives a second time.'
            }
          >
            <PairsStep
              name={name}
              pairs={pairs}
              onDecide={(pair, isSame) => draft.setPairs(decide(pairs, pair, isSame))}
            />
          </Step>
          <Step {...shared('crossings')} title={['What goes across, and when', '']}>
            <CrossingSwitches
              provider={provider}
              values={crossings}
              onChange={(change) => draft.setCrossings({ ...crossings, ...change })}
            />
          </Step>
        </ol>
        <div className="dialog-foot">
          <span className="grow" role="status">
            {isBusy ? `Asking ${name}` : outlookOf(draft)}
          </span>
          <Button keys="dismissOverlay" onClick={close}>
            Cancel
          </Button>
          <Button type="submit" look="main" keys="enter" disabledBecause={draft.whyNotOn}>
            {step === 'crossings' ? 'Connect' : 'Next'}
          </Button>
        </div>
      </form>
    </Dialog>
  );
}

/** Several sources share a key. */
function accountsIn(connections: readonly ConnectionSummary[]): ConnectionSummary[] {
  const active = connections.filter(({ status }) => status === 'active');
  // Keyed by workspace: three active connections to one workspace give a single button. The Map
  // keeps the place of the first and the connection of the last.
  return [...new Map(active.map((connection) => [connection.workspaceId, connection])).values()];
}

/**
 * Ends the line that begins with the number of issues in the part, so the words have to fit after
 * a comma.
 */
const WHICH = { all: 'every one', assignee: 'those of some people', manual: 'some of them' } as const;

type Draft = ReturnType<typeof useConnecting>;

/**
 * Tells what the columns do with the issues of the picked part. With 10 issues, 7 of them coming
 * and 2 of those in a state that goes to 'done', staying is 3 and finished is 2.
 */
function fateOf({ name, scope, coming, targets }: Draft): string {
  // Counts the issues left out by the choice of people or issues together with those whose state
  // is not brought here.
  const staying = (scope?.issues.length ?? 0) - coming.length;
  const finished = coming.filter(({ stateId }) => ['done', 'wontdo'].includes(targets[stateId] ?? '')).length;
  // Sentences that do not apply are false and drop out at the filter. If none applies the text is
  // empty, and Step then draws no line for it.
  return [
    staying > 0 && `${counted(staying, 'issue')} stay${staying === 1 ? 's' : ''} in ${name}.`,
    finished === 1 && 'One is finished and arrives so.',
    finished > 1 && `${finished} are finished and arrive so.`,
  ]
    .filter(Boolean)
    .join(' ');
}

function outlookOf({ name, scope, coming, linked }: Draft): string {
  // pairUp takes its issues from coming, and an issue is linked to one thing at most, so taking
  // the linked ones off leaves those that arrive as something new: 7 coming and 2 linked make 5.
  const arrivals = coming.length - linked.length;
  return [
    linked.length > 0 && `${counted(linked.length, 'issue')} linked.`,
    scope && `${counted(arrivals, 'issue')} arrive${arrivals === 1 ? 's' : ''}.`,
    `Until you connect, ${name} is only read.`,
  ]
    .filter(Boolean)
    .join(' ');
}
