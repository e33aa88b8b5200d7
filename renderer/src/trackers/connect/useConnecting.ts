/*
 * Carries the course of connecting a tracker: what was chosen in the steps, the questions to the
 * main process, and the calls that make the connection. Whatever asks the main process runs
 * through work, which takes one task at a time and turns a failure into words for the person.
 * Later steps read what earlier ones set: a part can be picked once there is access, and the
 * states step needs the scope of that part. Targets, coming and linked are worked out on each
 * render, so they follow the choices without being set.
 */
import { useState } from 'react';
import {
  type ConnectionSummary,
  type CredentialSource,
  type StateMapping,
  TRACKER_NAMES,
  TRACKER_PROVIDERS,
  type TrackerGroup,
  type TrackerGroupListing,
  type TrackerProvider,
} from '../../../../shared/types/trackerSync';
import { reasonOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { goTo } from '../../frame/journey';
import { showToast } from '../../overlays/toastMessages';
import { useIsShown } from '../../overlays/useIsShown';
import { targetsOf } from '../columns';
import { placeOfConnection } from '../connections';
import { PROPOSED } from '../crossings';
import { credentialsOf, missingIn, NO_ENTRY } from './AccessStep';
import { arriving, EVERY_ISSUE, type Pair, pairUp, selectionOf, withoutOrigin } from './arriving';
import { connecting } from './opened';
import type { Scope } from './SourceStep';

const { tracker } = mainProcess;

/**
 * The order matters: the dialog tells from the places in this list which steps are done and which
 * are to come.
 */
export const STEPS = ['access', 'source', 'states', 'pairs', 'crossings'] as const;
export type StepId = (typeof STEPS)[number];

export interface Access {
  /** It holds the key, so no answer to it may be cached. */
  source: CredentialSource;
  workspaceName: string;
  actorLabel: string;
  sections: TrackerGroupListing['sections'];
}

/** What the person has chosen so far, and what the tracker has told. Writes nothing before the last step. */
export function useConnecting(projectId: number) {
  const [provider, setProvider] = useState<TrackerProvider>(TRACKER_PROVIDERS[0]);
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

  const isShown = useIsShown();
  const targets = targetsOf(scope?.states ?? [], columns);
  const coming = arriving(scope?.issues ?? [], chosen, targets);
  const linked = pairs.filter(({ isSame }) => isSame);

  const work = async (task: () => Promise<void> | void) => {
    // A task that comes while another runs is dropped, not kept for later.
    if (isBusy) return;
    setBusy(true);
    setRefusal(undefined);
    try {
      await task();
    } catch (error) {
      const reason = withoutOrigin(reasonOf(error));
      // The dialog may have been closed while the task ran. Then no step is left to show the
      // reason in, and a toast carries it.
      if (isShown()) setRefusal(reason);
      else showToast({ text: reason });
    }
    setBusy(false);
  };

  // Both a typed entry and a reused connection end up here. The groups are asked for before
  // anything is set, so a failure leaves the step and the former access as they were. The scope is
  // emptied because it belonged to that former access.
  const enter = async (source: CredentialSource, identity: Pick<Access, 'workspaceName' | 'actorLabel'>) => {
    const { sections } = await tracker.wizardGroups.query(source);
    setAccess({ source, ...identity, sections });
    setScope(undefined);
    setStep('source');
  };

  const connect = async ({ source }: Access, { group }: Scope) => {
    // These two are taken out of what connect gets. They follow through updateSettings, which
    // needs the connectionId that connect gives back.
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
    // If the dialog was closed meanwhile the connection is made all the same, but the person is
    // not carried off to it.
    if (!isShown()) return;
    connecting.set(undefined);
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
      // The preview names issues by id alone, so pairUp gets coming as well to find the whole
      // issue for each row.
      const found = pairUp(await tracker.reconcilePreview.query({ projectId, issues }), coming);
      setPairs(found);
      // With no pair there is nothing to decide, and the step is passed over.
      setStep(found.length > 0 ? 'pairs' : 'crossings');
    },
    pairs: () => setStep('crossings'),
    // Both are set by now: whyNotOn holds the source step back without a scope, and a scope comes
    // from pick, which needs access.
    crossings: () => connect(access!, scope!),
  };

  const name = TRACKER_NAMES[provider];
  const missing: Partial<Record<StepId, string | false>> = {
    access: missingIn(provider, entry),
    source: !scope
      ? `Choose a part of ${name} first.`
      : chosen.mode !== 'all' && chosen.ids.size === 0 && 'Choose some first.',
  };
  // Turns the false of a choice that is complete into undefined, as it does for steps that have no
  // entry.
  const whyNotOn = missing[step] || undefined;

  return {
    ...{ provider, name, step, setStep, entry, setEntry, access, scope, chosen, setChosen },
    ...{ columns, setColumns, pairs, setPairs, crossings, setCrossings, isBusy, refusal },
    ...{ targets, coming, linked, whyNotOn },
    turnTo(next: TrackerProvider) {
      setProvider(next);
      // Emptied so that a key typed for one tracker is not sent to the next.
      setEntry(NO_ENTRY);
      setStep('access');
    },
    // The goOn that is read here is the table of steps above, not this function.
    goOn: () => (whyNotOn ? undefined : void work(goOn[step])),
    /** Where the folder holds no workspace yet. */
    makeWorkspace: () =>
      void work(async () => {
        const credentials = credentialsOf(provider, entry, projectId);
        await tracker.wizardInitWorkspace.mutate({ credentials });
        // Takes the usual path of the access step, so a new workspace is validated like one that
        // was there before.
        await goOn.access();
      }),
    /** With the key of a connection that stands. */
    reuse: ({ id: connectionId, workspaceName, actorLabel }: ConnectionSummary) =>
      void work(() =>
        enter({ connectionId }, { workspaceName: workspaceName ?? '', actorLabel: actorLabel ?? '' }),
      ),
    pick: (group: TrackerGroup) =>
      void work(async () => {
        const question = { source: access!.source, selection: group.selection };
        // Asked side by side. If either fails, nothing below runs and the former scope and choices
        // stand.
        const [states, issues] = await Promise.all([
          tracker.wizardStates.query(question),
          tracker.wizardIssues.query(question),
        ]);
        setScope({ group, states, issues });
        // Picked ids and changed columns belong to the former part, so both begin anew along with
        // the scope.
        setChosen(EVERY_ISSUE);
        setColumns({});
      }),
  };
}
