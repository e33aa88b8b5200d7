/*
 * Offers to start the talk about an idea by sending a kickoff prompt built from the idea's ref to
 * the chat. The offer shows only when the idea is loaded, the transcript is ready and empty, and
 * the agent is idle.
 */
import { useQuery } from '@tanstack/react-query';
import { MessageCircleQuestionMark } from 'lucide-react';
import { useState } from 'react';
import { buildClarifyKickoffPrompt } from '../../../shared/types/ideaSession';
import type { ToolPanel } from '../../../shared/types/panels';
import { Button } from '../components/basics/Button';
import { queries } from '../data/mainProcess';
import { attempt } from '../overlays/toastMessages';
import { isAtWork } from './panelState';
import { sendToChat } from './sending';
import { useTranscript } from './useTranscript';

interface InterviewProps {
  ideaId: string;
  panel: ToolPanel;
  onSend: () => void;
}

/** Where an idea is talked through and nobody has said anything yet: the agent may begin. */
export function Interview({ ideaId, panel, onSend }: InterviewProps) {
  const { data: idea } = useQuery(queries.tasks.get.queryOptions({ taskId: ideaId }));
  const { state, items } = useTranscript(panel.id);
  const [isAsking, setAsking] = useState(false);
  // An empty list before the transcript is ready does not yet mean that nothing was said, hence
  // the check of its state.
  if (!idea || state !== 'ready' || items.length > 0 || isAtWork(panel) || isAsking) return null;
  const begin = async () => {
    setAsking(true); // a second click would ask twice
    onSend();
    await attempt(() => sendToChat(panel.id, buildClarifyKickoffPrompt(idea.ref)));
    // Once the attempt resolves, the transcript and the panel decide again, so the offer returns
    // if the chat is still empty and idle.
    setAsking(false);
  };
  return (
    <div className="way-on">
      <MessageCircleQuestionMark aria-hidden />
      <span className="grow cut">
        {idea.ref} {idea.title}
      </span>
      <Button isSmall onClick={() => begin()}>
        Interview me about it
      </Button>
    </div>
  );
}
