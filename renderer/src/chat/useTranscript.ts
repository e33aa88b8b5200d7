import { useCallback, useContext, useSyncExternalStore } from 'react';
import { stopAll } from '../data/liveFeed';
import { mainProcess } from '../data/mainProcess';
import { paints } from '../data/paintSchedule';
import { pushes } from '../data/requests';
import { PaceContext } from '../data/store';
import { Transcript, type TranscriptSource, type TranscriptView } from './transcript';

/**
 * Conversations that are no chat of a session, under names of their own. Whoever shows one brings it, and may do that
 * again.
 */
const others = new Map<string, TranscriptSource>();

export const bringTalk = (id: string, source: TranscriptSource): void => void others.set(id, source);

/** The chats that somebody looks at, by panel. */
const openChats = new Map<string, OpenChat>();

/** Those that nobody looks at any more, the last one left last. They stay true, so whoever comes back need not wait. */
const leftChats = new Set<OpenChat>();
const MOST_LEFT_CHATS = 12;

/** A transcript with everybody who shows it; read once there is somebody. */
class OpenChat {
  readonly transcript: Transcript;
  private readonly listeners = { items: new Set<() => void>(), writing: new Set<() => void>() };
  private isOpen = false;
  private stopReadingAlong: (() => void) | undefined;

  constructor(private readonly panelId: string) {
    this.transcript = new Transcript(others.get(panelId) ?? sourceOf(panelId), (what) => {
      // With the rows, what was being written is finished.
      for (const notify of this.listeners.writing) notify();
      if (what === 'items') for (const notify of this.listeners.items) notify();
    });
  }

  listen(what: keyof typeof this.listeners, notify: () => void): () => void {
    if (!this.isOpen) this.transcript.open();
    this.isOpen = true;
    this.stopReadingAlong ??= this.transcript.readAlong();
    leftChats.delete(this);
    this.listeners[what].add(notify);
    return () => {
      this.listeners[what].delete(notify);
      // Whoever only changes places listens again at once.
      queueMicrotask(() => {
        if (!this.isUnused || openChats.get(this.panelId) !== this) return;
        this.stopReadingAlong?.();
        this.stopReadingAlong = undefined;
        leftChats.add(this);
        const [oldest] = leftChats;
        if (this.transcript.view().state !== 'ready') this.close();
        else if (leftChats.size > MOST_LEFT_CHATS) oldest?.close();
      });
    };
  }

  private close(): void {
    this.transcript.close();
    leftChats.delete(this);
    openChats.delete(this.panelId);
  }

  private get isUnused(): boolean {
    return this.listeners.items.size + this.listeners.writing.size === 0;
  }
}

function openChat(panelId: string): OpenChat {
  const chat = openChats.get(panelId) ?? new OpenChat(panelId);
  openChats.set(panelId, chat);
  return chat;
}

export const transcriptOf = (panelId: string): Transcript => openChat(panelId).transcript;

/** The chat's rows, painted at the pace of the screen they stand on. */
export function useTranscript(panelId: string): TranscriptView {
  return useSyncExternalStore(useListening(panelId, 'items'), transcriptOf(panelId).view);
}

/** What the agent is writing, several times a frame and painted once. */
export function useWriting(panelId: string): string {
  return useSyncExternalStore(useListening(panelId, 'writing'), () => transcriptOf(panelId).writing);
}

export const useIsWriting = (panelId: string): boolean =>
  useSyncExternalStore(useListening(panelId, 'writing'), () => transcriptOf(panelId).writing !== '');

function useListening(panelId: string, what: 'items' | 'writing') {
  const pace = useContext(PaceContext);
  return useCallback(
    (listener: () => void) => openChat(panelId).listen(what, () => paints.request(listener, pace)),
    [panelId, what, pace],
  );
}

const sourceOf = (panelId: string): TranscriptSource => ({
  read: (before, onArrival) =>
    mainProcess.sessions.getTranscript.query({ panelId, before }, { context: { onArrival } }),
  find: (words) => mainProcess.sessions.findInTranscript.query({ panelId, words }),
  follow: ({ onOutput, onPrompt }) => {
    const { sessions, panels } = pushes;
    return stopAll([
      sessions.onOutput((output) => output.panelId === panelId && onOutput(output)),
      panels.onPromptAdded((prompt) => prompt.panelId === panelId && onPrompt(prompt.content)),
    ]);
  },
  readAlong: (onOutput) => window.desktopBridge.on(`halvoran:words:${panelId}`, onOutput),
});
