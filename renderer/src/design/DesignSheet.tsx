/*
 * Shows the prototype of a design session in two modes: live to try it, or frozen so that elements
 * can be picked and commented on. DesignSheet holds the mode and the device, since the head, the
 * shortcut and the workbench all use them. Workbench joins page and margin: a pick on the frozen
 * page begins a note, the note is written in the margin, and its mark goes back onto the page. A
 * question from DesignAsks, when there is one, stands at the foot.
 */
import { useRef, useState } from 'react';
import { z } from 'zod';
import type { ElementCommentAnchor } from '../../../shared/types/feedback';
import type { Session } from '../../../shared/types/session';
import { useActions } from '../actions/keyboard';
import { AskFoot } from '../asks/AskFoot';
import { useAsks } from '../asks/useAsks';
import { sendToSession } from '../chat/sending';
import { Button } from '../components/basics/Button';
import { Key } from '../components/basics/Key';
import { Segments } from '../components/basics/Segments';
import { classes } from '../components/classes';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { Strip } from '../components/states/Strip';
import { mainProcess } from '../data/mainProcess';
import { requests } from '../data/requests';
import { keepAction } from '../documents/documentTabs';
import { PrototypePage } from '../documents/kinds/PrototypePage';
import { useUnfinishedNote } from '../documents/notes/useUnfinishedNote';
import { goTo } from '../frame/journey';
import { Sheet } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { isBusy } from '../sessions/railGroups';
import { SessionHead } from '../sessions/SessionHead';
import { CHAT_TAB } from '../sessions/useChats';
import { CommentMargin, type CommentPlace, keyOfPlace } from './CommentMargin';
import { captureFrame } from './capture';
import { designAskId } from './DesignAsks';
import { type Prototype, useDesignComments, useDesignDraft, usePrototype } from './designData';
import { FrozenPage } from './FrozenPage';
import { LivePrototype } from './LivePrototype';

/**
 * The ids double as class names on the bench, so renaming one means changing the styles too.
 */
const DEVICES = [
  { id: 'phone', label: 'Phone' },
  { id: 'tablet', label: 'Tablet' },
  { id: 'desktop', label: 'Desktop' },
] as const;

const ASK_FOR_SPEC = 'Save a design spec that describes the page as it is now.';
const ASK_TO_FINISH = 'Please finish the comments that still wait for you, and acknowledge them.';

/** The page that the agent of a design session makes: tried out, or held still to say what should change. */
export function DesignSheet({ session }: { session: Session }) {
  const query = usePrototype(session);
  // Undefined while it is not read, null when the agent has shown no page yet; the body below
  // draws a different state for each.
  const prototype = query.data;
  const { data: draft } = useDesignDraft(session);
  const [isCommenting, setCommenting] = useState(false);
  const [device, setDevice] = useState<(typeof DEVICES)[number]['id']>('desktop');
  // The revision at the end of the id is unknown here, so the start has to do. The closing colon
  // keeps session s1 from matching the question of s10.
  const ask = useAsks().waiting.find(({ id }) => id.startsWith(`${designAskId(session.id)}:`));
  // Called on each render, with an empty list while there is no page, because a hook must not be
  // called conditionally.
  useActions(
    prototype
      ? [
          {
            id: 'design.comment',
            label: isCommenting ? 'Try the prototype' : 'Comment on the prototype',
            keys: 'c',
            run: () => setCommenting(!isCommenting),
          },
        ]
      : [],
  );
  const keep =
    prototype &&
    keepAction({
      name: 'Prototype',
      artifacts: [{ id: prototype.artifactId, committed: prototype.committed }],
    });
  const head = (
    <SessionHead session={session}>
      {prototype && keep && (
        <>
          {draft?.approved && draft.fresh && <span className="dim">Approved</span>}
          <Segments
            label="The page"
            options={[
              { id: 'try', label: 'Try it' },
              {
                id: 'comment',
                label: (
                  <>
                    Comment <Key of="c" />
                  </>
                ),
              },
            ]}
            value={isCommenting ? 'comment' : 'try'}
            onChange={(mode) => setCommenting(mode === 'comment')}
          />
          <Segments
            className="wide-only"
            label="Size"
            options={DEVICES}
            value={device}
            onChange={setDevice}
          />
          <ActionMenu label="More about the page" actions={[keep]} />
        </>
      )}
    </SessionHead>
  );
  // The strip waits until the draft is read, as undefined would otherwise pass for a missing spec.
  // Null does count as missing. It also stays away while the agent is busy, which may still be
  // writing the spec.
  return (
    <Sheet head={head} foot={ask && <AskFoot ask={ask} />}>
      {prototype && draft !== undefined && !draft?.fresh && !isBusy(session) && (
        <Strip
          mark="pause"
          action={
            <Button isSmall onClick={() => attempt(() => sendToSession(session, ASK_FOR_SPEC))}>
              Ask for it
            </Button>
          }
        >
          The page can be approved once it has a design spec that describes it as it is now.
        </Strip>
      )}
      {prototype ? (
        <Workbench
          session={session}
          prototype={prototype}
          device={device}
          isCommenting={isCommenting}
          isAsked={ask !== undefined}
          onLeave={() => setCommenting(false)}
        />
      ) : prototype === null ? (
        <Quiet title="The page is still to come" about="It appears here as soon as the agent shows it.">
          <Button onClick={() => goTo({ view: 'session', item: session.id, tab: CHAT_TAB })}>
            Go to the conversation
          </Button>
        </Quiet>
      ) : (
        <Placeholder what="The prototype" query={query} />
      )}
    </Sheet>
  );
}

interface WorkbenchProps {
  session: Session;
  prototype: Prototype;
  device: string;
  isCommenting: boolean;
  /** The foot offers to send comments. */
  isAsked: boolean;
  onLeave: () => void;
}

function Workbench({ session, prototype, device, isCommenting, isAsked, onLeave }: WorkbenchProps) {
  const { runId, atype, payloadJson } = prototype;
  // The payload itself serves as the version. As the key of the frozen page, a changed payload
  // mounts that page anew, which reads the prototype again.
  const version = payloadJson ?? '';
  const told = useDesignComments(session, prototype);
  // The note is kept per run and type. The function decides by status and text what saving means:
  // a draft with text is updated, an emptied draft is deleted, a new note with text is created,
  // and a new one left empty does nothing.
  const note = useUnfinishedNote(
    `${runId}:${atype}`,
    placeSchema,
    async ({ id: commentId = '', anchor }, body) => {
      // A new note has no id, and the fallback matches no comment, so it is never taken for a
      // draft.
      const { feedback } = mainProcess;
      // One that was sent meanwhile cannot change any more.
      const isDraft = told.comments.some(({ id, status }) => id === commentId && status === 'draft');
      if (isDraft && !body) await feedback.deleteComment.mutate({ runId, commentId });
      else if (isDraft) await feedback.updateComment.mutate({ runId, commentId, body, anchor });
      else if (body) {
        const sourceRef = session.designIdeaId ?? '';
        await feedback.createComment.mutate({ runId, atype, sourceRef, anchor, body });
      }
    },
  );
  const writing = note.place;
  // Reported by the frozen page, so the margin gets it only while that page is shown; the last
  // report would otherwise linger in the other mode.
  const [lostIds, setLostIds] = useState<readonly string[]>([]);
  // Points at the live frame, which is hidden rather than unmounted while commenting. Unmounting
  // it would leave readPage nothing to capture.
  const live = useRef<HTMLIFrameElement>(null);

  const open = told.comments.filter(({ status }) => status !== 'addressed');
  // A comment being edited is marked where its note now points, so that taking more shows on the
  // page before anything is saved.
  const marks = open.map(({ id, anchor }, index) => ({
    ...{ id, label: String(index + 1) },
    anchor: writing?.id === id ? writing.anchor : anchor,
    isOpen: writing?.id === id,
  }));
  // The new note takes the next free number: with three open comments it is marked 4.
  if (writing && !writing.id) {
    marks.push({ id: '', label: String(open.length + 1), anchor: writing.anchor, isOpen: true });
  }

  // An interactive prototype is captured in the state the person brought it to. If the capture
  // fails, the stored page is read instead, and what was tried does not show. Other types are read
  // from storage straight away.
  const readPage = async () => {
    const asItStands = () => requests.artifacts.loadHtml({ runId, atype }).then(({ html }) => html);
    return atype === 'interactive-prototype' ? captureFrame(live.current).catch(asItStands) : asItStands();
  };
  const pick = (ancestorStack: ElementCommentAnchor['ancestorStack']) => {
    const anchor = anchorOn(ancestorStack);
    // Picking the same element again must not begin afresh, or the words and any wider choice
    // would be replaced. The comparison looks at the stack alone, so it holds after pickedIndex
    // has grown.
    if (writing && keyOfPlace(writing.anchor) === keyOfPlace(anchor)) return;
    note.begin({ anchor });
  };

  return (
    <div className={classes('split', 'design')}>
      <div className={classes('bench', device)}>
        {/* what was tried stays as it was, and is what the comments are about */}
        <div className="device paper" hidden={isCommenting}>
          {atype === 'interactive-prototype' ? (
            <LivePrototype runId={runId} version={version} frame={live} />
          ) : (
            <PrototypePage runId={runId} version={version} />
          )}
        </div>
        {isCommenting && (
          <div className="device paper">
            <FrozenPage
              key={version}
              runId={runId}
              read={readPage}
              marks={marks}
              onPick={pick}
              onLost={setLostIds}
              onLeave={onLeave}
            />
          </div>
        )}
      </div>
      <CommentMargin
        told={told}
        note={note}
        lostIds={isCommenting ? lostIds : []}
        isCommenting={isCommenting}
        isAsked={isAsked}
        onRemind={isBusy(session) ? undefined : () => attempt(() => sendToSession(session, ASK_TO_FINISH))}
      />
    </div>
  );
}

/**
 * Checks only that there is a stack to work with. The parsed copy is dropped and the value itself
 * passes through, so id and pickedIndex are kept, but they are not checked either.
 */
const placeSchema = z.custom<CommentPlace>(
  (value) => z.object({ anchor: z.object({ ancestorStack: z.array(z.unknown()) }) }).safeParse(value).success,
);

/**
 * A pick starts at the first entry of the stack, the element itself, and the margin widens it by
 * raising pickedIndex. The designId is taken from that first entry and stays the same when the
 * choice grows; an empty stack gives null.
 */
const anchorOn = (ancestorStack: ElementCommentAnchor['ancestorStack']): ElementCommentAnchor => ({
  kind: 'element',
  designId: ancestorStack[0]?.designId ?? null,
  ancestorStack,
  pickedIndex: 0,
});
