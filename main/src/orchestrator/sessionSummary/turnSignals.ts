import type { SessionSummaryScheduler } from './scheduler';

type TurnEvent = 'spawned' | 'exit' | 'turn-start' | 'turn-end';
type Listener = (event: { sessionId?: string }) => void;

interface TurnSource {
  on(event: TurnEvent, listener: Listener): unknown;
  off(event: TurnEvent, listener: Listener): unknown;
}

export interface SchedulerWiring {
  /** Of the structured lanes, whose agent tells of each turn by its start and its exit. */
  sdkManagers: readonly TurnSource[];
  /** Tells of the turns in terminals, which outlive them. */
  facade: TurnSource;
  scheduler: Pick<SessionSummaryScheduler, 'noteTurnStart' | 'noteTurnEnd'>;
}

/** Answers the function that stops listening. */
export function wireSessionSummaryScheduler({ sdkManagers, facade, scheduler }: SchedulerWiring): () => void {
  const start: Listener = ({ sessionId }) => sessionId && scheduler.noteTurnStart(sessionId);
  const end: Listener = ({ sessionId }) => sessionId && scheduler.noteTurnEnd(sessionId);
  const subscriptions: [TurnSource, TurnEvent, Listener][] = [
    [facade, 'turn-start', start],
    [facade, 'turn-end', end],
  ];
  for (const manager of sdkManagers) subscriptions.push([manager, 'spawned', start], [manager, 'exit', end]);
  for (const [source, event, listener] of subscriptions) source.on(event, listener);
  return () => {
    for (const [source, event, listener] of subscriptions) source.off(event, listener);
  };
}
