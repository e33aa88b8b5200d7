/*
 * Lists the projects, each with a switch that shares it with the person's other computers and with
 * buttons for what holds its sync up. Turning a switch on first asks for matching remote projects:
 * with none a new one is created, with some the person is offered to join. Whether a project is
 * on, and the text about it, come from the sync status. The one thing kept locally is the open
 * offer.
 */
import { useState } from 'react';
import type { ProjectChoices, RemoteSyncProjectStatus } from '../../../../shared/types/remoteSync';
import { Ago } from '../../components/basics/Ago';
import { Button } from '../../components/basics/Button';
import { Mark } from '../../components/basics/Mark';
import { Switch } from '../../components/basics/Switch';
import { counted } from '../../components/words';
import { refusalOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { attempt } from '../../overlays/toastMessages';
import { useSync } from './cloudData';
import { standingOf } from './inWords';

const sync = mainProcess.remoteSync;

/**
 * The shape looked for in a refused 'create'. Where project is given, it is a remote project that
 * can be joined instead.
 */
interface EnableRefusal {
  ok: false;
  project?: ProjectChoices['matches'][number];
}

/** Which projects are the same on all computers of the person, and how each stands. */
export function SyncedProjects() {
  const status = useSync();
  if (!status) return null;
  // Names one obstacle at a time, the sign-in first, even if the sync is switched off too.
  // Undefined means that there is none.
  const obstacle = !status.signedIn
    ? 'Sign in first.'
    : status.enabled
      ? undefined
      : 'Switch on “Backlog on several computers” first.';
  if (status.projects.length === 0) return <p className="dim">There is no project yet.</p>;
  return (
    <>
      {obstacle && <p className="dim">{obstacle}</p>}
      {status.projects.map((project) => (
        <Project key={project.projectId} project={project} obstacle={obstacle} isSignedIn={status.signedIn} />
      ))}
    </>
  );
}

interface ProjectProps {
  project: RemoteSyncProjectStatus;
  obstacle: string | undefined;
  isSignedIn: boolean;
}

function Project({ project, obstacle, isSignedIn }: ProjectProps) {
  const { projectId, name, remoteProjectId, status, lastSyncAt, heldDeletes, trackerClaims } = project;
  // Set while the person has to choose whether to join a match. Undefined hides the offer.
  const [choices, setChoices] = useState<Pick<ProjectChoices, 'matches' | 'localItemCount'>>();
  const isOn = remoteProjectId !== null;
  const standing = standingOf(project, isSignedIn);

  const join = async (remoteId: string) => {
    // Cleared before the call, so the offer cannot be clicked a second time while it runs. After a
    // failure the switch has to be used again.
    setChoices(undefined);
    await sync.enableProject.mutate({ projectId, mode: 'join', remoteProjectId: remoteId });
  };
  // Nothing here sets the switch itself: it follows remoteProjectId, so it stays off while an
  // offer is open.
  const turn = async (wanted: boolean) => {
    if (!wanted) return void (await sync.disableProject.mutate({ projectId }));
    const found = await sync.getProjectChoices.query({ projectId });
    if (!('matches' in found)) return;
    if (found.matches.length > 0) return setChoices(found);
    // Another computer may create the project between the query and this call. The refusal then
    // names that project, and it becomes the single match of an offer, with the item count from
    // the first query. Any other error is thrown on.
    try {
      await sync.enableProject.mutate({ projectId, mode: 'create' });
    } catch (error) {
      const faster = refusalOf<EnableRefusal>(error)?.project; // another computer has been
      if (!faster) throw error;
      setChoices({ ...found, matches: [faster] });
    }
  };
  // The buttons that act on the sync itself need a project that is shared and no obstacle in the
  // way.
  const isWaiting = isOn && isSignedIn && obstacle === undefined;
  // A rewound database goes before held deletes: 'Go on' then stands alone, without the two
  // answers about deletions and without 'Sync now'. standingOf checks in the same order, so the
  // text and the buttons agree. Turning a project off stays possible despite an obstacle, as that
  // disables the switch for projects that are off alone.
  return (
    <div className="synced" role="group" aria-label={name}>
      <Mark kind={standing.mark} label={standing.label} />
      <div className="grow">
        <b>{name}</b>
        <p className="mid">
          {standing.text}
          {standing.mark === 'done' && lastSyncAt && (
            <>
              {' '}
              Compared <Ago then={Date.parse(lastSyncAt)} />.
            </>
          )}
          {trackerClaims.map(({ label, mine }) => ` ${mine ? 'This computer' : label} talks to the tracker.`)}
        </p>
        {choices && <Offer {...choices} onJoin={join} onLeave={() => setChoices(undefined)} />}
        {isWaiting && status === 'rewound' && (
          <Button isSmall onClick={() => attempt(() => sync.resumeAfterRewind.mutate({ projectId }))}>
            Go on
          </Button>
        )}
        {isWaiting && status !== 'rewound' && heldDeletes > 0 && (
          <div className="row-x">
            <Button isSmall onClick={() => attempt(() => sync.confirmHeldDeletes.mutate({ projectId }))}>
              Delete them there too
            </Button>
            <Button isSmall onClick={() => attempt(() => sync.restoreHeldDeletes.mutate({ projectId }))}>
              Bring them back
            </Button>
          </div>
        )}
      </div>
      {isWaiting && status !== 'rewound' && (
        <Button look="bare" isSmall onClick={() => attempt(() => sync.syncNow.mutate({ projectId }))}>
          Sync now
        </Button>
      )}
      <Switch
        label={`${name} on all computers`}
        isOn={isOn}
        disabledBecause={isOn ? undefined : obstacle}
        onChange={(wanted) => void attempt(() => turn(wanted))}
      />
    </div>
  );
}

interface OfferProps extends Pick<ProjectChoices, 'matches' | 'localItemCount'> {
  onJoin: (remoteProjectId: string) => Promise<void>;
  onLeave: () => void;
}

/**
 * With several matches each button carries the name of its project, so that they can be told
 * apart. Leaving sends nothing; it closes the offer, and the project stays as it was.
 */
function Offer({ matches, localItemCount, onJoin, onLeave }: OfferProps) {
  // Begins with a space because it is put straight after a full stop. With no items here it is
  // empty, and the sentence is left out.
  const added =
    localItemCount > 0 ? ` ${counted(localItemCount, 'item')} from here will be added to it.` : '';
  return (
    <>
      <p className="mid">Another computer has a project from the same repository.{added}</p>
      <div className="row-x">
        {matches.map(({ id, name }) => (
          <Button key={id} isSmall onClick={() => attempt(() => onJoin(id))}>
            {matches.length > 1 ? `Join “${name}”` : 'Join it'}
          </Button>
        ))}
        <Button look="bare" isSmall onClick={onLeave}>
          Keep them apart
        </Button>
      </div>
    </>
  );
}
