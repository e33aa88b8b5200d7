/*
 * Lays out the foot of a chat: the notices that may hold it up, the message under way, the queued
 * ones, attached files, and the field to write in. The outbox hook owns the draft, files, queue
 * and refusal, and the components here show that state and call back into it. File name
 * suggestions sit between the draft and the Composer, which writes and passes its keys through
 * them. Whatever sends from here is given the same onSend, be it the outbox, the offer to go on or
 * the interview.
 */
import { type DragEvent, useRef } from 'react';
import { AGENT_PROVIDER_LABELS, workingProviders } from '../../../shared/agents/providers';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { useAsks } from '../asks/useAsks';
import { Composer } from '../components/chat/Composer';
import { ContextMeter } from '../components/chat/ContextMeter';
import { MessageUnderWay, QueuedMessage } from '../components/chat/QueuedMessage';
import { useSettings } from '../data/useSettings';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { stopSession } from '../sessions/sessionChanges';
import { Refusal, RefusalText } from '../settings/Refusal';
import { wayToSwitchOn } from '../settings/wayOut';
import { AttachedFiles, FileInput } from './AttachedFiles';
import { ChatChoices } from './ChatChoices';
import { CutOff } from './CutOff';
import { FileNames } from './FileNames';
import { Interview } from './Interview';
import { OwnWorkflows } from './OwnWorkflows';
import { contextUsage, isAtWork } from './panelState';
import { SignedOut } from './SignedOut';
import { openChat } from './sending';
import { useFileNames } from './useFileNames';
import { useOutbox } from './useOutbox';
import { useReadyToType } from './useReadyToType';

interface DockProps {
  session: Session;
  panel: ToolPanel;
  /** Something is on its way to the agent. */
  onSend: () => void;
}

/** Where the person writes to the agent, with what still waits for it. */
export function Dock({ session, panel, onSend }: DockProps) {
  const outbox = useOutbox(session, panel, onSend);
  const { draft, write, files, refusal, queued, underWay } = outbox;
  const field = useRef<HTMLTextAreaElement>(null);
  const fileInput = useRef<HTMLInputElement>(null);
  // Asks are matched by session and not by panel, so one raised by another chat of this session
  // counts here too.
  const isAsked = useAsks().waiting.some(({ place }) => place.item === session.id);
  useReadyToType(field, isAsked);
  const names = useFileNames({ of: { sessionId: session.id }, draft, onWrite: write, field });

  const name = AGENT_PROVIDER_LABELS[session.agentProvider];
  const isOn = workingProviders(useSettings())[session.agentProvider];
  // Undefined means the provider is on. The same text feeds both the refusal with its way to
  // Settings and the Composer, so the two agree on why sending is off.
  const offBecause = isOn ? undefined : `${name} is switched off in Settings.`;
  const usage = contextUsage(panel);

  const drop = (event: DragEvent) => {
    // A drop without files, such as dragged text, keeps the browser's own handling, so text can
    // still land in the field.
    if (event.dataTransfer.files.length === 0) return;
    // Without this the browser would open the dropped file itself and could leave the page. The
    // onDragOver handler below is needed as well, because an element takes drops only when
    // dragover is cancelled.
    event.preventDefault();
    files.add([...event.dataTransfer.files]);
  };

  return (
    <div className="dock" onDragOver={(event) => event.preventDefault()} onDrop={drop}>
      <div>
        <OwnWorkflows ownerId={session.id} />
        <SignedOut session={session} />
        <CutOff session={session} panel={panel} onSend={onSend} />
        {session.homeIdeaId && <Interview ideaId={session.homeIdeaId} panel={panel} onSend={onSend} />}
        {underWay !== undefined && <MessageUnderWay text={underWay} agent={name} />}
        {queued.map(({ id, text }) => (
          <QueuedMessage
            key={id}
            text={text}
            isTurnUnderWay={isAtWork(panel) || outbox.isUnderWay}
            onSendNow={() => outbox.sendQueuedNow(id)}
            onRemove={() => outbox.removeQueued(id)}
          />
        ))}
        <AttachedFiles {...files} />
        {refusal !== undefined && <Refusal error={refusal} />}
        {offBecause && <RefusalText text={offBecause} wayOut={wayToSwitchOn(session.agentProvider)} />}
        <FileNames {...names} />
        <Composer
          placeholder={`Message ${name}, @ for a file`}
          draft={draft}
          hasFiles={files.paths.length > 0}
          onWrite={names.write}
          isWorking={isAtWork(panel)}
          offBecause={offBecause}
          onSend={outbox.send}
          onInterruptAndSend={outbox.interruptAndSend}
          onStop={() => void stopSession(session)}
          onAttach={() => fileInput.current?.click()}
          onEditQueued={outbox.editLastQueued}
          choices={<ChatChoices session={session} panel={panel} />}
          meter={
            usage && (
              <ContextMeter
                {...usage}
                onStartFresh={() =>
                  void attempt(async () => {
                    // The new chat belongs to the same session, and its id names the tab to show.
                    // If opening fails, goTo is not reached and the view stays on the present
                    // chat.
                    const { id } = await openChat(session.id);
                    goTo({ view: 'session', item: session.id, tab: id });
                  })
                }
              />
            )
          }
          textRef={field}
          takesKey={names.takesKey}
          onPaste={files.onPaste}
        />
        <FileInput inputRef={fileInput} add={files.add} />
      </div>
    </div>
  );
}
