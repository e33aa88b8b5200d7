import { type FormEvent, type ReactNode, useState } from 'react';
import type { ListedProject } from '../../../../shared/types/project';
import {
  type ConnectionSummary,
  type CredentialSource,
  OFFERED_TRACKERS,
  providerNeedsSecret,
  type StateMapping,
  TRACKER_NAMES,
  type TrackerGroup,
  type TrackerGroupListing,
  type TrackerProvider,
} from '../../../../shared/types/trackerSync';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Mark } from '../../components/basics/Mark';
import { Segments } from '../../components/basics/Segments';
import { classes } from '../../components/classes';
import { counted } from '../../components/words';
import { reasonOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { goTo } from '../../frame/journey';
import { Dialog } from '../../overlays/Dialog';
import { StateColumns, targetsOf } from '../columns';
import { placeOfConnection, useConnections } from '../connections';
import { CrossingSwitches, PROPOSED } from '../crossings';
import { AccessStep, credentialsOf, NO_ENTRY } from './AccessStep';
import {
  arriving,
  countBy,
  decide,
  EVERY_ISSUE,
  type Pair,
  pairUp,
  selectionOf,
  withoutOrigin,
} from './arriving';
import { connecting } from './opened';
import { PairsStep } from './PairsStep';
import { type Scope, SourceStep } from './SourceStep';

const { tracker } = mainProcess;

const STEPS = ['access', 'source', 'states', 'pairs', 'crossings'] as const;
type StepId = (typeof STEPS)[number];

interface Access {
  /** It holds the key, so none of its answers may be cached. */
  source: CredentialSource;
  workspaceName: string;
  actorLabel: string;
  sections: TrackerGroupListing['sections'];
}

const close = () => connecting.set(undefined);

/** One step after the other; those that are done fold into a line. Nothing is written before the last one. */
export function ConnectDialog({ project }: { project: ListedProject }) {
  const projectId = project.id;
  const { data: connections = [] } = useConnections(projectId);
  const [provider, setProvider] = useState<TrackerProvider>(OFFERED_TRACKERS[0]);
  const [step, setStep] = useState<StepId>('access');
  const [entry, setEntry] = useState(NO_ENTRY);
  const [access, setAccess] = useState<Access>();
  const [scope, setScope] = useState<Scope>();
  const [chosen, setChosen] = useState(EVERY_ISSUE);
  const [columns, setColumns] = useState<StateMapping>({});
  const [pairs, setPairs] = useState<readonly Pair[]>([]);
  const [crossings, setCrossings] = useState(PROPOSED);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<string>();

  const name = TRACKER_NAMES[provider];
  const targets = targetsOf(scope?.states ?? [], columns);
  const coming = arriving(scope?.issues ?? [], chosen, targets);
  const linked = pairs.filter(({ isSame }) => isSame);
  const finished = coming.filter(({ stateId }) => ['done', 'wontdo'].includes(targets[stateId] ?? '')).length;

  const work = async (task: () => Promise<void> | void) => {
    if (isBusy) return;
    setBusy(true);
    setRefusal(undefined);
    try {
      await task();
    } catch (error) {
      setRefusal(withoutOrigin(reasonOf(error)));
    }
    setBusy(false);
  };
  const enter = async (source: CredentialSource, identity: Pick<Access, 'workspaceName' | 'actorLabel'>) => {
    const { sections } = await tracker.wizardGroups.query(source);
    setAccess({ source, ...identity, sections });
    setScope(undefined);
    setStep('source');
  };
  const reuse = ({ id: connectionId, workspaceName, actorLabel }: ConnectionSummary) =>
    work(() => enter({ connectionId }, { workspaceName: workspaceName ?? '', actorLabel: actorLabel ?? '' }));
  const pick = (group: TrackerGroup) =>
    work(async () => {
      const question = { source: access!.source, selection: group.selection };
      const [states, issues] = await Promise.all([
        tracker.wizardStates.query(question),
        tracker.wizardIssues.query(question),
      ]);
      setScope({ group, states, issues });
      setChosen(EVERY_ISSUE);
      setColumns({});
    });
  const connect = async ({ source }: Access, { group }: Scope) => {
    const { contentSyncMode, archiveSyncMode, ...modes } = crossings;
    const { connectionId } = await tracker.connect.mutate({
      ...source,
      ...modes,
      ...selectionOf(chosen),
      projectId,
      source: group.selection,
      sourceLabel: group.sourceLabel,
      stateMapping: columns,
      reconcile: linked.map(({ row: { entityType, entityId }, issue: { externalId } }) => ({
        ...{ entityType, entityId, externalId },
      })),
    });
    await tracker.updateSettings.mutate({ connectionId, contentSyncMode, archiveSyncMode });
    close();
    goTo(placeOfConnection({ id: connectionId, projectId }));
  };

  const goOn: Record<StepId, () => Promise<void> | void> = {
    async access() {
      const credentials = credentialsOf(provider, entry, projectId);
      await enter({ credentials }, await tracker.wizardValidate.query({ credentials }));
    },
    source: () => setStep('states'),
    async states() {
      const issues = coming.map(({ externalId, title }) => ({ externalId, title }));
      const found = pairUp(await tracker.reconcilePreview.query({ projectId, issues }), coming);
      setPairs(found);
      setStep(found.length > 0 ? 'pairs' : 'crossings');
    },
    pairs: () => setStep('crossings'),
    crossings: () => connect(access!, scope!),
  };
  const missing: Partial<Record<StepId, string | false>> = {
    access: providerNeedsSecret(provider) && !entry.apiKey.trim() && 'Enter a key first.',
    source: !scope
      ? `Choose a part of ${name} first.`
      : chosen.mode !== 'all' && chosen.ids.size === 0 && 'Choose some first.',
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!missing[step]) void work(goOn[step]);
  };

  const stateOf = (id: StepId): StepProps['state'] => {
    const [at, now] = [STEPS.indexOf(id), STEPS.indexOf(step)];
    return at < now ? 'done' : at === now ? 'now' : 'later';
  };
  const shared = (id: StepId) => ({ state: stateOf(id), onChange: () => setStep(id), refusal });
  const counts = countBy(scope?.issues ?? [], ({ stateId }) => stateId);
  const staying = (scope?.issues.length ?? 0) - coming.length;
  const title = `Connect ${name} to ${project.name}`;
  return (
    <Dialog label={title} className="connecting" isOpen staysOpen onClose={close}>
      <form onSubmit={submit}>
        <header className="dialog-head">
          <h2 className="title cut grow">{title}</h2>
          {OFFERED_TRACKERS.length > 1 && (
            <Segments
              label="Tracker"
              options={OFFERED_TRACKERS.map((id) => ({ id, label: TRACKER_NAMES[id] }))}
              value={provider}
              onChange={(next) => {
                setProvider(next);
                setEntry(NO_ENTRY);
                setStep('access');
              }}
            />
          )}
        </header>
        <ol className="steps">
          <Step
            {...shared('access')}
            title={providerNeedsSecret(provider) ? ['Your key', 'Your key works'] : ['The folder', 'Found']}
            about={access && `${access.actorLabel} in ${access.workspaceName}.`}
          >
            <AccessStep
              provider={provider}
              entry={entry}
              known={connections.filter((one) => one.provider === provider && one.status === 'active')}
              onChange={setEntry}
              onReuse={(connection) => void reuse(connection)}
            />
          </Step>
          <Step
            {...shared('source')}
            title={['Which part, and which issues', scope?.group.sourceLabel ?? '']}
            about={scope && `${counted(scope.issues.length, 'issue')}${WHICH[chosen.mode]}.`}
          >
            <SourceStep
              sections={access?.sections ?? []}
              connections={connections.filter((one) => one.provider === provider)}
              scope={scope}
              chosen={chosen}
              onPick={(group) => void pick(group)}
              onChoose={setChosen}
            />
          </Step>
          <Step
            {...shared('states')}
            title={['States and columns', counted(scope?.states.length ?? 0, 'state')]}
            about={[
              staying > 0 && `${staying} stay in ${name}.`,
              finished > 0 &&
                `${finished} ${finished === 1 ? 'is' : 'are'} finished and arrive${finished === 1 ? 's' : ''} so.`,
            ]
              .filter(Boolean)
              .join(' ')}
          >
            <StateColumns
              name={name}
              states={scope?.states ?? []}
              chosen={columns}
              counts={counts}
              onChange={setColumns}
            />
          </Step>
          <Step
            {...shared('pairs')}
            title={[
              pairs.length > 0 && step === 'pairs'
                ? `${counted(pairs.length, 'issue')} look${pairs.length === 1 ? 's' : ''} like things you already have`
                : 'What you already have',
              linked.length > 0 ? `${linked.length} are here already` : 'Nothing is here already',
            ]}
            about={
              step === 'pairs'
                ? 'The same thing is linked and stays one. Otherwise it arrives a second time.'
                : undefined
            }
          >
            <PairsStep
              name={name}
              pairs={pairs}
              onDecide={(pair, isSame) => setPairs(decide(pairs, pair, isSame))}
            />
          </Step>
          <Step {...shared('crossings')} title={['What goes across, and when', '']}>
            <CrossingSwitches
              name={name}
              values={crossings}
              onChange={(change) => setCrossings({ ...crossings, ...change })}
            />
          </Step>
        </ol>
        <div className="dialog-foot">
          <span className="grow" role="status">
            {isBusy
              ? `Asking ${name}`
              : [
                  linked.length > 0 && `${linked.length} linked.`,
                  scope && `${coming.length - linked.length} arrive.`,
                  `Until you connect, ${name} is only read.`,
                ]
                  .filter(Boolean)
                  .join(' ')}
          </span>
          <Button keys="dismissOverlay" onClick={close}>
            Cancel
          </Button>
          <Button type="submit" look="main" keys="enter" disabledBecause={missing[step] || undefined}>
            {step === 'crossings' ? 'Connect' : 'Next'}
          </Button>
        </div>
      </form>
    </Dialog>
  );
}

const WHICH = { all: ', every one', assignee: ', those of some people', manual: ', some of them' } as const;

interface StepProps {
  state: 'done' | 'now' | 'later';
  /** While it is open or to come, and once it is done. */
  title: readonly [string, string];
  about?: ReactNode;
  /** Why one cannot go on from here. */
  refusal: string | undefined;
  onChange: () => void;
  children: ReactNode;
}

const MARKS = {
  done: { kind: 'done', label: 'Done' },
  now: { kind: 'new', label: 'Your turn' },
  later: { kind: 'wait', label: 'Later' },
} as const;

function Step({ state, title: [open, done], about, refusal, onChange, children }: StepProps) {
  return (
    <li className={classes(state)} aria-current={state === 'now' ? 'step' : undefined}>
      <Mark {...MARKS[state]} />
      <div className="grow">
        <b>{state === 'done' ? done : open}</b>
        {state !== 'later' && about && <p className="dim">{about}</p>}
        {state === 'now' && children}
        {state === 'now' && refusal && <EntryError>{refusal}</EntryError>}
      </div>
      {state === 'done' && (
        <Button look="bare" isSmall onClick={onChange}>
          Change
        </Button>
      )}
    </li>
  );
}
