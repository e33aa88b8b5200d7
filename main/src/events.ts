/*
 * Connects the session manager to the page. Some events are forwarded as they are and session
 * output is checked first, while what the chat turns send goes through `PacedOutput`, which hands
 * on whole messages and single words separately. Words also start a timer that saves unfinished
 * text to the database, and the next start turns that text back into panel output. The returned
 * hooks let the caller stop all this and repeat the output of a panel.
 */
import type { PushedValues } from '../../shared/bridge';
import type { SessionOutputRecord } from '../../shared/types/session';
import type { BootHooks } from './boot/bootStep';
import { keepUnfinishedText, takeUnfinishedTexts } from './database/repositories/unfinishedTexts';
import { writeTogether } from './database/writeTogether';
import { managerOfLane } from './ipc/chat/laneManagers';
import { type AppServices, extendServices } from './ipc/services';
import { buildAssistantTextEvent } from './orchestrator/syntheticEvents';
import { pushToPage } from './pushToPage';
import { ChatTurns } from './services/chats/chatTurns';
import { PacedOutput } from './services/chats/pacedOutput';
import { AGENT_LANES, isPtyLane } from './services/panelLanes';
import type { SessionEvents } from './services/sessionManager';
import { inBackground } from './utils/background';
import { logValidationFailure } from './utils/sessionValidation';

/** What the page hears of sessions word for word. */
const FORWARDED = {
  'session-updated': 'session:updated',
  'session-deleted': 'session:deleted',
  'sessions-loaded': 'sessions:loaded',
  'panel-prompt-added': 'panel:prompt-added',
  'panel-response-added': 'panel:response-added',
} as const satisfies Partial<Record<keyof SessionEvents, keyof PushedValues>>;

/** Text that comes whole within this time is written once, and of any other so much can be lost. */
const KEEP_AFTER_MS = 2000;

/** Keeps the page up to date with sessions and the chats in them. */
export function setupEventListeners(services: AppServices): BootHooks {
  const { sessionManager, sessionValidator, databaseService, logger } = services;
  for (const [event, channel] of Object.entries(FORWARDED)) {
    sessionManager.on(event as keyof typeof FORWARDED, (value: unknown) =>
      pushToPage(channel, value as never),
    );
  }
  sessionManager.on('session-output', (output) => {
    // Output that fails the check is logged and never reaches the page.
    const validation = sessionValidator.validateEventContext(output);
    if (validation.valid) pushToPage('session:output', output);
    else logValidationFailure('session-output event', validation);
  });

  const db = databaseService.getDb();
  const restoreTexts = () => {
    // A restored text becomes an ordinary assistant message, stamped with the time of this start
    // and not with the time it was written.
    for (const { panelId, text } of takeUnfinishedTexts(db)) {
      const data = buildAssistantTextEvent(text, '');
      sessionManager.addPanelOutput(panelId, { type: 'json', data, timestamp: new Date() });
    }
  };
  // Together, or a start that is cut off here would lose those that it has taken.
  inBackground('Restoring what agents were writing', logger, () => databaseService.transaction(restoreTexts));
  let keeping: NodeJS.Timeout | undefined;
  // Called by the timer and by `pause`. Clearing the timer first keeps a save that was still due
  // from running after a pause, and lets the next words start a new one.
  const keepTexts = () => {
    clearTimeout(keeping);
    keeping = undefined;
    const texts = output.textsUnderWay().map(({ source, text }) => ({ panelId: source, text }));
    if (texts.length === 0) return;
    inBackground('Keeping what agents are writing', logger, () =>
      writeTogether(db, logger, () => texts.forEach((text) => keepUnfinishedText(db, text))),
    );
  };
  const output = new PacedOutput<SessionOutputRecord>(
    (message) => pushToPage('session:output', message),
    (words) => {
      pushToPage(`halvoran:words:${words.panelId}`, words);
      // Only the first words start the timer, later ones do not put it off: words at 0, 500 and
      // 1900 ms are all saved at 2000 ms.
      keeping ??= setTimeout(keepTexts, KEEP_AFTER_MS);
    },
  );
  const sendOutput = (piece: SessionOutputRecord) => output.take(piece.panelId, piece);
  const turns = new ChatTurns(extendServices(services, { sendOutput }));
  const stops = AGENT_LANES.filter((lane) => !isPtyLane(lane)).map((lane) => {
    const manager = managerOfLane(services, lane);
    return manager && turns.follow(manager);
  });
  return {
    pause() {
      // The turns are let go before the last save, so that it comes after what they have sent.
      for (const stop of stops) stop?.();
      keepTexts();
    },
    pageListens: (channel) => output.repeat(channel.replace(/^halvoran:words:/, '')),
  };
}
