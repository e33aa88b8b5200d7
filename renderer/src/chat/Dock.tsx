import { type DragEvent, useRef, useState } from 'react';
import { AGENT_PROVIDER_LABELS, resolveAgentProviderAccess } from '../../../shared/agents/providers';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { useAsks } from '../asks/useAsks';
import { EntryError } from '../components/basics/EntryError';
import { Composer } from '../components/chat/Composer';
import { ContextMeter } from '../components/chat/ContextMeter';
import { QueuedMessage } from '../components/chat/QueuedMessage';
import { reasonOf } from '../data/answers';
import { useDraft } from '../data/useDraft';
import { useSettings } from '../data/useSettings';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { renameSession, stopSession } from '../sessions/sessionChanges';
import { titleOf } from '../starting/sessionName';
import { AttachedFiles, FileInput } from './AttachedFiles';
import { splitMessage, withFiles } from './attachments';
import { ChatChoices } from './ChatChoices';
import { contextUsage, isAtWork } from './panelState';
import { draftKeyOf, interruptAndSend, openChat, sendToChat } from './sending';
import { useAttachments } from './useAttachments';
import { useFileNames } from './useFileNames';
import { useQueue } from './useQueue';
import { useReadyToType } from './useReadyToType';
import { transcriptOf } from './useTranscript';

/** An invented name is good enough until something is said. */
const isUnnamed = ({ name, worktreeName }: Session, { id }: ToolPanel): boolean =>
  name === worktreeName && transcriptOf(id).view().items.length === 0;

/** Where the person writes to the agent, with what still waits for it. */
export function Dock({ session, panel }: { session: Session; panel: ToolPanel }) {
  const key = draftKeyOf(panel.id);
  const [draft, write] = useDraft(key);
  const files = useAttachments(key, session.id);
  const queue = useQueue(panel.id);
  const [refusal, setRefusal] = useState<string>();
  const field = useRef<HTMLTextAreaElement>(null);
  const fileInput = useRef<HTMLInputElement>(null);
  const isAsked = useAsks().waiting.some(({ place }) => place.item === session.id);
  useReadyToType(field, isAsked);
  const names = useFileNames({ sessionId: session.id, draft, onWrite: write, field });

  const name = AGENT_PROVIDER_LABELS[session.agentProvider];
  const isOn = resolveAgentProviderAccess(useSettings()?.agentProviderAccess)[session.agentProvider];
  const usage = contextUsage(panel);

  const edit = (message: string) => {
    const { text, paths } = splitMessage(message);
    write(text);
    files.put(paths);
  };
  const send = async (deliver: (text: string) => Promise<unknown>) => {
    const message = withFiles(draft, files.paths);
    const title = isUnnamed(session, panel) && titleOf(draft);
    setRefusal(undefined);
    edit('');
    try {
      await deliver(message);
      if (title) await renameSession(session, title);
    } catch (error) {
      setRefusal(reasonOf(error));
      edit(message); // nothing is lost
    }
    await queue.readAgain();
  };
  const takeBack = async (id: string) => {
    const message = queue.messages.find((queued) => queued.id === id);
    if (message && (await queue.remove(id))) return message.text;
  };
  const drop = (event: DragEvent) => {
    if (event.dataTransfer.files.length === 0) return;
    event.preventDefault();
    files.add([...event.dataTransfer.files]);
  };

  return (
    <div className="dock" onDragOver={(event) => event.preventDefault()} onDrop={drop}>
      <div>
        {queue.messages.map(({ id, text }) => (
          <QueuedMessage
            key={id}
            text={text}
            onSendNow={() =>
              void attempt(async () => {
                const message = await takeBack(id);
                if (message) await interruptAndSend(panel, message);
              })
            }
            onRemove={() => void queue.remove(id)}
          />
        ))}
        <AttachedFiles {...files} />
        {refusal && <EntryError>{refusal}</EntryError>}
        {names.list}
        <Composer
          placeholder={`Message ${name}, @ for a file`}
          draft={draft}
          onWrite={names.write}
          isWorking={isAtWork(panel)}
          offBecause={isOn ? undefined : `${name} is switched off in Settings.`}
          onSend={() => void send((text) => sendToChat(panel.id, text))}
          onInterruptAndSend={() => void send((text) => interruptAndSend(panel, text))}
          onStop={() => void stopSession(session)}
          onAttach={() => fileInput.current?.click()}
          onEditQueued={() => {
            const last = queue.messages.at(-1);
            if (last) void takeBack(last.id).then((message) => message && edit(message));
          }}
          choices={<ChatChoices session={session} panel={panel} />}
          meter={
            usage && (
              <ContextMeter
                {...usage}
                onStartFresh={() =>
                  void attempt(async () => {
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
