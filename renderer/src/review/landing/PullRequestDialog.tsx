/*
 * Lets the person word a pull request, pushes the branch and opens the host's page with those
 * words filled in. The commit message proposes title and description until something is typed;
 * then a draft kept for the session takes over. Request holds the form and its progress, push does
 * the remote work and answers with the next progress, and Outcome puts that into words. A failure
 * thus arrives as a value to show, not as an error to catch.
 */
import { type FormEvent, useState } from 'react';
import { z } from 'zod';
import type { Session } from '../../../../shared/types/session';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { Button } from '../../components/basics/Button';
import { Field, TextArea } from '../../components/basics/Field';
import { counted } from '../../components/words';
import { mainProcess } from '../../data/mainProcess';
import { settleDraft, useDraft } from '../../data/useDraft';
import { Dialog } from '../../overlays/Dialog';
import { showToast } from '../../overlays/toastMessages';
import { useIsShown } from '../../overlays/useIsShown';
import { GitWords } from './GitWords';
import { pullRequestPage } from './pullRequest';
import { type RefusedPush, refusedPush } from './refusedPush';

interface PullRequestDialogProps {
  session: Session;
  target: string;
  message: string;
  /** They stay out of it. */
  uncommittedCount: number;
  hasCommits: boolean;
  isOpen: boolean;
  onClose: () => void;
}

/** Pushes the branch and opens the page of its host on which a pull request begins. */
export function PullRequestDialog({ isOpen, onClose, ...request }: PullRequestDialogProps) {
  return (
    <Dialog label="Open a pull request" isOpen={isOpen} onClose={onClose}>
      <Request {...request} onClose={onClose} />
    </Dialog>
  );
}

const EMPTY = 'Nothing is committed yet, so it would be empty.';

/**
 * The shape in which the draft is stored, as JSON. Anything else is ignored and the proposal is
 * shown instead.
 */
const wordsSchema = z.object({ title: z.string(), body: z.string() });

/**
 * One value holds the whole course, so a refusal and a pushed branch can never show together.
 * Sending again from refused simply begins at pushing.
 */
type Progress =
  | { kind: 'writing' }
  | { kind: 'pushing' }
  | ({ kind: 'refused' } & RefusedPush)
  /** Without a page, the remote has none that we know. */
  | { kind: 'pushed'; branch: string; page: string | undefined };

function Request({
  session,
  target,
  message,
  uncommittedCount,
  hasCommits,
  onClose,
}: Omit<PullRequestDialogProps, 'isOpen'>) {
  // The message "Add search\n\nIt finds files.\n" gives the title "Add search" and the description
  // "It finds files."; trim removes the blank line between them.
  const [firstLine = '', ...rest] = message.split('\n');
  const draftKey = `pullRequest:${session.id}`;
  const [draft, write] = useDraft(draftKey);
  const proposed = { title: firstLine, body: rest.join('\n').trim() };
  // Undefined if the draft does not hold both strings, and then the proposal still follows the
  // commit message.
  const own = wordsSchema.safeParse(parsedJson(draft)).data;
  const { title, body } = own ?? proposed;
  // Stores both fields even if one was typed in. From then on neither follows the commit message,
  // so a title that was changed keeps the description it was written beside.
  const change = (part: Partial<typeof proposed>) => write(JSON.stringify({ title, body, ...part }));
  const isShown = useIsShown();
  const [progress, setProgress] = useState<Progress>({ kind: 'writing' });

  const send = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setProgress({ kind: 'pushing' });
    const next = await push(session.id, { target, title, body });
    setProgress(next);
    // The form shows a refusal itself, but it may have been closed during the push, so this asks
    // only now whether it is still seen.
    if (next.kind === 'refused' && !isShown()) showToast({ text: next.title });
    // Without a page the draft stays and so do the fields, for the person has to carry the words
    // over.
    if (next.kind !== 'pushed' || !next.page) return;
    // Hands over the draft as it was when the form was sent, not what was typed during the push.
    settleDraft(draftKey, draft); // the page has its words
    window.open(next.page, '_blank', 'noreferrer');
  };
  // The first reason wins. The one for a push under way keeps the button from starting a second.
  const whyNot = () => {
    if (progress.kind === 'pushing') return 'The branch is on its way.';
    if (!hasCommits) return EMPTY;
    return title.trim() ? undefined : 'It needs a title.';
  };
  // Once true, the fields give way to the outcome and Done replaces the submit button. Its key
  // makes React mount a new button, without which autoFocus would have no effect.
  const isOnItsPage = progress.kind === 'pushed' && progress.page !== undefined;
  return (
    <form className="pull-request" onSubmit={(event) => void send(event)}>
      <header className="dialog-head">
        <h2 className="title">Open a pull request to {target}</h2>
      </header>
      <div className="entries">
        {!isOnItsPage && (
          <>
            <Field
              label="Title"
              value={title}
              onChange={({ currentTarget }) => change({ title: currentTarget.value })}
            />
            <TextArea
              label="Description"
              placeholder="What it is about"
              rows={6}
              value={body}
              onChange={({ currentTarget }) => change({ body: currentTarget.value })}
            />
          </>
        )}
        <Outcome progress={progress} />
      </div>
      <footer className="dialog-foot">
        <span className="grow dim">
          {hasCommits
            ? uncommittedCount > 0 &&
              `${counted(uncommittedCount, 'file')} not committed, and not part of it.`
            : EMPTY}
        </span>
        {isOnItsPage ? (
          <Button key="done" look="main" autoFocus onClick={onClose}>
            Done
          </Button>
        ) : (
          <Button type="submit" look="main" disabledBecause={whyNot()}>
            {progress.kind === 'pushing' ? 'Pushing' : 'Push and open'}
          </Button>
        )}
      </footer>
    </form>
  );
}

/**
 * Says nothing while writing or pushing, as the button's label tells that much. The link is there
 * in case the new window did not open or was closed.
 */
function Outcome({ progress }: { progress: Progress }) {
  if (progress.kind === 'refused') {
    return <GitWords title={progress.title} words={progress.words} />;
  }
  if (progress.kind !== 'pushed') return null;
  return (
    <p role="status">
      The remote has {progress.branch}.{' '}
      {progress.page ? (
        <>
          The request goes on in your browser.{' '}
          <a href={progress.page} target="_blank" rel="noreferrer">
            Open it again
          </a>
        </>
      ) : (
        'It has no page that we know, so the request has to begin there.'
      )}
    </p>
  );
}

async function push(
  sessionId: string,
  request: { target: string; title: string; body: string },
): Promise<Progress> {
  const { sessionGit } = mainProcess;
  try {
    // The push comes first, since the page can only compare a branch that the remote already has.
    await sessionGit.push.mutate({ sessionId, opensPullRequest: true });
    const remote = await sessionGit.getRemoteUrl.query({ sessionId });
    const { remoteUrl, branchName: branch } = remote;
    // The branch name comes from the answer, not from the session, and goes into both the page and
    // the sentence of Outcome.
    return { kind: 'pushed', branch, page: pullRequestPage(remoteUrl, { ...request, branch }) };
  } catch (error) {
    // Turns the error into a title and git's words, so send can treat it like any other progress.
    return { kind: 'refused', ...refusedPush(error) };
  }
}
