import { useState } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { useDraft } from '../data/useDraft';
import { attempt } from '../overlays/toastMessages';
import { renameSession } from '../sessions/sessionChanges';
import { titleOf } from '../starting/sessionName';
import { withFiles } from './attachments';
import { isAtWork } from './panelState';
import { draftKeyOf, interruptAndSend, prepareChat, sendTyped } from './sending';
import { putMessageBack, useAttachments } from './useAttachments';
import { useLasts } from './useLasts';
import { useQueue } from './useQueue';
import { transcriptOf } from './useTranscript';

const SLOW_MS = 500;

type Send = (message: string) => Promise<unknown>;

/** What the person writes in a chat and what waits there for the agent, with the ways to it. */
export function useOutbox(session: Session, panel: ToolPanel, onSend: () => void) {
  const key = draftKeyOf(panel.id);
  const [draft, keep] = useDraft(key);
  const files = useAttachments(key, session.id);
  const queue = useQueue(panel.id);
  const [refusal, setRefusal] = useState<unknown>();
  /** The first of them: what is sent meanwhile waits in the queue. */
  const [underWay, setUnderWay] = useState<string>();
  const isSlow = useLasts(underWay !== undefined, SLOW_MS);

  const write = (text: string) => {
    keep(text);
    if (text && !isAtWork(panel)) prepareChat(panel.id);
  };
  const send: Send = (message) => sendTyped(panel.id, message);
  const interrupt: Send = (message) => interruptAndSend(panel, message);

  /** False when it was refused; then it is back in the field, so that nothing is lost. */
  const deliver = async (message: string, by: Send): Promise<boolean> => {
    setRefusal(undefined);
    setUnderWay((first) => first ?? message);
    onSend();
    try {
      await by(message);
      return true;
    } catch (error) {
      setRefusal(error);
      putMessageBack(key, message);
      return false;
    } finally {
      setUnderWay((first) => (first === message ? undefined : first));
    }
  };
  const sendDraft = (by: Send) =>
    attempt(async () => {
      const message = withFiles(draft, files.paths);
      const title = isUnnamed(session, panel) && titleOf(draft);
      write('');
      files.put([]);
      const hasArrived = await deliver(message, by);
      await queue.readAgain();
      if (hasArrived && title) await renameSession(session, title);
    });
  /** Out of the queue, unless the agent has it already. */
  const takeBack = (id: string, then: (message: string) => unknown) =>
    attempt(async () => {
      const message = queue.messages.find((queued) => queued.id === id);
      if (message && (await queue.remove(id))) await then(message.text);
    });

  return {
    draft,
    write,
    files,
    refusal,
    /** What no agent has taken yet, once that lasts. */
    underWay: isSlow ? underWay : undefined,
    isUnderWay: underWay !== undefined,
    queued: queue.messages,
    send: () => void sendDraft(send),
    interruptAndSend: () => void sendDraft(interrupt),
    sendQueuedNow: (id: string) => void takeBack(id, (message) => deliver(message, interrupt)),
    removeQueued: (id: string) => void attempt(() => queue.remove(id)),
    editLastQueued: () => {
      const last = queue.messages.at(-1);
      if (last) void takeBack(last.id, (message) => putMessageBack(key, message));
    },
  };
}

/** An invented name is good enough until something is said. */
const isUnnamed = ({ name, worktreeName }: Session, { id }: ToolPanel): boolean =>
  name === worktreeName && transcriptOf(id).view().items.length === 0;
