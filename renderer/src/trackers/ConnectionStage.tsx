/*
 * Shows one tracker connection of a project: its state, its log, what has to be decided and what
 * goes across. `ConnectionStage` finds the connection in the project's list and hands it down, and
 * the parts below read from that one object and send changes through `changeConnection` or the
 * main process. They keep no copy of the connection's settings, so what is shown follows the list.
 * The questions are the same asks that the background registers, built by the same functions, but
 * here all conflicts are listed at once.
 */
import { useQuery } from '@tanstack/react-query';
import { ArrowLeft, KeyRound, Pause, Play, RefreshCw, Unplug } from 'lucide-react';
import { useState } from 'react';
import {
  type ConflictSummary,
  type ConnectionSummary,
  LOG_MARKERS,
  providerNeedsSecret,
} from '../../../shared/types/trackerSync';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { AskAnswers } from '../asks/AskAnswers';
import type { Ask } from '../asks/ask';
import { useShownAsk } from '../asks/useAsks';
import { useStages } from '../backlog/boardData';
import { Confirmation } from '../components/asks/Confirmation';
import { Conflict } from '../components/asks/Conflict';
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import type { MarkKind } from '../components/basics/Mark';
import { classes } from '../components/classes';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { Strip } from '../components/states/Strip';
import { capitalised } from '../components/words';
import { mainProcess, queries } from '../data/mainProcess';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { useProject } from '../projects/projects';
import { openSettings } from '../settings/sought';
import { StateColumns } from './columns';
import { changeConnection, lastSyncOf, nameOf, resume, useConflicts, useConnections } from './connections';
import { CrossingSwitches } from './crossings';
import { markDifference } from './differing';
import { NewKeyDialog } from './NewKeyDialog';
import { conflictAsk, keyAsk, PARTS, shownValue } from './trackerAsks';
import { Words } from './Words';

const { tracker } = mainProcess;

const toTrackers = () => openSettings('integrations', 'trackers');

export function ConnectionStage({ place }: { place: Place }) {
  // The tab of the place holds the project's id as text, and the item holds the connection's id.
  const query = useConnections(Number(place.tab));
  const connection = query.data?.find(({ id }) => id === place.item);
  // The key starts a fresh component for another connection. Otherwise an open question about
  // disconnecting one tracker would carry over to the next.
  if (connection) return <Connection key={connection.id} connection={connection} />;
  // Two cases end up here. If the list has loaded without this id, the connection is gone, which
  // is also what the person sees after disconnecting. If there is no list yet, the placeholder
  // gets the query to show how it stands.
  return (
    <Sheet head={<SheetHead title="Issue tracker" back={<Back />} />}>
      {query.data ? (
        <Quiet title="It is no longer connected" about="What came from it stays in the backlog." />
      ) : (
        <Placeholder what="The connection" query={query} />
      )}
    </Sheet>
  );
}

const Back = () => (
  <Button look="bare" isSmall icon={ArrowLeft} onClick={toTrackers}>
    Trackers
  </Button>
);

function Connection({ connection }: { connection: ConnectionSummary }) {
  const { id: connectionId, status, isSyncing, workspaceName, sourceLabel, actorLabel } = connection;
  const name = nameOf(connection);
  // Both flags only open something on this stage. Nothing is sent until the confirmation or the
  // dialog is answered.
  const [isLeaving, setLeaving] = useState(false);
  const [isRekeying, setRekeying] = useState(false);
  // Stays undefined until there is a sync to tell of. The head then says nothing about it, unless
  // a sync is running, which is named first.
  const lastSync = lastSyncOf(connection);
  const isPaused = status === 'paused';
  // One button with two meanings: the status decides which action it gets, and each has its own
  // id. Going on uses the shared `resume`, while pausing calls the main process directly.
  const goOnOrPause: Action = isPaused
    ? { id: 'tracker.resume', label: 'Go on', icon: Play, run: () => attempt(() => resume(connection)) }
    : {
        id: 'tracker.pause',
        label: 'Pause',
        icon: Pause,
        run: () => attempt(() => tracker.pause.mutate({ connectionId })),
      };
  const syncNow: Action = {
    id: 'tracker.sync',
    label: 'Sync now',
    icon: RefreshCw,
    // Being paused is named before syncing, so a connection that is both says that it is paused.
    disabledBecause: () => (isPaused ? 'It is paused.' : isSyncing ? 'It is at it.' : undefined),
    run: () => attempt(() => tracker.syncNow.mutate({ connectionId })),
  };
  // Offered in the menu just for providers that need a secret. It works while the connection still
  // runs, whereas a refused key brings its own question in `ToDecide`.
  const newKey: Action = {
    id: 'tracker.key',
    label: 'Give it a new key',
    icon: KeyRound,
    run: () => setRekeying(true),
  };
  // Opens the question in the page instead of disconnecting at once, because the key is forgotten
  // with it.
  const leave: Action = {
    id: 'tracker.disconnect',
    label: 'Disconnect',
    icon: Unplug,
    run: () => setLeaving(true),
  };
  // The strip is left out when the key was refused, since `ToDecide` then explains the pause and
  // asks for a key. A `holdReason` replaces the general sentence about pausing. The button for
  // sending new ideas here appears while another source of the same tracker is the target, and it
  // can only turn this one on.
  return (
    <Sheet
      head={
        <SheetHead
          title={name}
          back={<Back />}
          facts={
            <span className="dim cut wide-only">
              {workspaceName}, {sourceLabel}, as {actorLabel}
            </span>
          }
        >
          <span className="dim wide-only">
            {isSyncing ? (
              'Syncing'
            ) : lastSync === undefined ? null : (
              <>
                Last looked <Ago then={lastSync} isInSentence />
              </>
            )}
          </span>
          <ActionButton action={syncNow} isSmall />
          <ActionButton action={goOnOrPause} isSmall />
          <ActionMenu
            label="More"
            actions={providerNeedsSecret(connection.provider) ? [newKey, leave] : [leave]}
          />
        </SheetHead>
      }
    >
      {isPaused && !connection.isKeyRefused && (
        <Strip mark="pause">
          {connection.holdReason ?? 'Paused. What changes here is sent once it goes on.'}
        </Strip>
      )}
      {isRekeying && <NewKeyDialog connection={connection} onClose={() => setRekeying(false)} />}
      <div className="split tracker">
        <div className="happenings">
          {isLeaving && (
            <Confirmation
              question={`Disconnect ${name}?`}
              confirm="Disconnect"
              keep="Keep"
              onKeep={() => setLeaving(false)}
              onConfirm={() => void attempt(() => tracker.disconnect.mutate({ connectionId }))}
            >
              Everything stays as it is, here and there. Its key is forgotten.
            </Confirmation>
          )}
          <ToDecide connection={connection} />
          <h2 className="h4">What the last sync did</h2>
          {connection.log.length === 0 && (
            <p className="dim">{isSyncing ? 'It is reading the issues.' : 'Nothing yet.'}</p>
          )}
          {connection.log.map(({ marker, line }, index) => (
            // Lines have nothing of their own to tell them apart.
            <Line
              key={`${index} ${line}`}
              mark={MARKS[marker] ?? 'idle'}
              label={LABELS[marker] ?? 'Note'}
              isCalm
            >
              {capitalised(line)}
            </Line>
          ))}
        </div>
        <aside className="side" aria-label="What goes across">
          <h3 className="h4">What goes across</h3>
          <CrossingSwitches
            provider={connection.provider}
            values={connection}
            onChange={(change) => void changeConnection(connection, change)}
          />
          {!connection.pushTarget && (
            <p className="row-x">
              <span className="dim grow">New ideas go to another source of {name}.</span>
              <Button isSmall onClick={() => changeConnection(connection, { pushTarget: true })}>
                Send them here
              </Button>
            </p>
          )}
          <Columns connection={connection} />
          <Words connection={connection} />
        </aside>
      </div>
    </Sheet>
  );
}

/**
 * Markers that are missing here are ordinary log lines and get the mark `idle`.
 */
const MARKS: Partial<Record<string, MarkKind>> = {
  [LOG_MARKERS.conflict]: 'block',
  [LOG_MARKERS.failure]: 'fail',
  [LOG_MARKERS.keyRefused]: 'pause',
};

/**
 * Goes with `MARKS`: a marker added to one needs an entry in the other, or its line is labelled
 * `Note` despite a special mark.
 */
const LABELS: Partial<Record<string, string>> = {
  [LOG_MARKERS.conflict]: 'To decide',
  [LOG_MARKERS.failure]: 'Failed',
  [LOG_MARKERS.keyRefused]: 'Paused',
};

/**
 * The refused key comes before the conflicts, and both can be shown together. With neither,
 * nothing is rendered, not even the heading.
 */
function ToDecide({ connection }: { connection: ConnectionSummary }) {
  const projectName = useProject(connection.projectId)?.name ?? '';
  // Conflicts that have not loaded yet count as none, so the heading does not flash up with a
  // zero.
  const { data: conflicts = [] } = useConflicts(connection);
  return (
    <>
      {connection.isKeyRefused && <KeyQuestion ask={keyAsk(connection, projectName)} />}
      {conflicts.length > 0 && (
        <h2 className="h4">
          Changed on both sides <span className="grow">{conflicts.length} to decide, the rest goes on</span>
        </h2>
      )}
      {conflicts.map((conflict) => (
        <Difference key={conflict.id} connection={connection} conflict={conflict} projectName={projectName} />
      ))}
    </>
  );
}

/**
 * Draws the question about the key with the look of a conflict. The answers come from the ask
 * itself, so they match those offered elsewhere for it.
 */
function KeyQuestion({ ask }: { ask: Ask }) {
  // Marks the article as live while this ask is the one in front.
  const { isFront } = useShownAsk(ask.id);
  return (
    <article className={classes('clash', isFront && 'live')}>
      <header>
        <b>{ask.question}</b>
      </header>
      <AskAnswers ask={ask} surface="sheet" />
    </article>
  );
}

interface DifferenceProps {
  connection: ConnectionSummary;
  conflict: ConflictSummary;
  projectName: string;
}

/**
 * One conflict with both values side by side. The ask carries the answers, and the texts above
 * them are worked out here.
 */
function Difference({ connection, conflict, projectName }: DifferenceProps) {
  // Needed because a value can be a stage of the board, which `shownValue` and the ask have to put
  // into words.
  const stages = useStages(connection.projectId);
  // No count of further conflicts is passed, as the others stand right below.
  const ask = conflictAsk(connection, conflict, projectName, stages);
  const { isFront } = useShownAsk(ask.id);
  const { field, entityRef, entityTitle, localValue, remoteValue } = conflict;
  const name = nameOf(connection);
  // A conflict without a field is about the whole issue: the item still exists here but its issue
  // does not. There are no two values to compare then, so fixed sentences take their place and the
  // part is called `issue`.
  const [ours, theirs] = field
    ? markDifference(shownValue(field, localValue, stages), shownValue(field, remoteValue, stages))
    : ['It is here.', 'Its issue is gone.'];
  return (
    <Conflict
      reference={entityRef ?? ''}
      title={entityTitle ?? ''}
      part={field ? PARTS[field] : 'issue'}
      texts={[
        { from: 'Here', text: ours },
        { from: name, text: theirs },
      ]}
      isFront={isFront}
    >
      <AskAnswers ask={ask} surface="sheet" />
    </Conflict>
  );
}

/**
 * Lets the person choose how the tracker's states and the columns of the board correspond. A
 * choice is saved at once as the new `stateMapping`.
 */
function Columns({ connection }: { connection: ConnectionSummary }) {
  const { id: connectionId, source: selection, stateMapping } = connection;
  // Without a source the query is disabled, so the empty selection is there to satisfy its input
  // and is not sent from here. As nothing is retried, a tracker that does not answer is reported
  // after the first failure.
  const states = useQuery({
    ...queries.tracker.wizardStates.queryOptions({
      source: { connectionId },
      selection: selection ?? { containerId: '', narrowId: 'all' },
    }),
    enabled: selection !== null,
    retry: false,
  });
  // Data wins over an error, so states that were read before stay usable when a later read fails.
  // While loading, or without a source, the paragraph stays blank.
  return (
    <>
      <h3 className="h4">Columns</h3>
      {states.data ? (
        <StateColumns
          name={nameOf(connection)}
          states={states.data}
          chosen={stateMapping}
          onChange={(next) => void changeConnection(connection, { stateMapping: next })}
        />
      ) : (
        <p className="dim">{states.error ? `${nameOf(connection)} does not tell its states now.` : ' '}</p>
      )}
    </>
  );
}
