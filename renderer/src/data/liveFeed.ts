export interface LiveHandlers<Event> {
  /** The subscription stands, for the first time or again after a gap. */
  onStarted: () => void;
  onEvent: (event: Event) => void;
}

/** Begins to listen, and answers the way to stop. */
export type Subscribe<Event> = (handlers: LiveHandlers<Event>) => () => void;

interface LiveSource<Data, Event> {
  subscribe: Subscribe<Event>;
  read: () => Promise<Data>;
  /** The data with the event in it; the same data when it already held it. Without this, an event reads again. */
  apply?: (data: Data, event: Event) => Data;
  show: (data: Data) => void;
}

/**
 * Follows data of the main process without losing a change: subscribe first, read once the subscription
 * stands, then put what arrived meanwhile into what was read. The old picture stays until the new one is there.
 */
export function followLive<Data, Event>({
  subscribe,
  read,
  apply,
  show,
}: LiveSource<Data, Event>): () => void {
  let data: { is: Data } | undefined;
  let reading: { early: Event[]; isOutdated: boolean } | undefined;
  let isStopped = false;

  const readAgain = async () => {
    if (isStopped) return;
    if (reading) {
      reading.isOutdated = true;
      return;
    }
    const thisReading = { early: [] as Event[], isOutdated: false };
    reading = thisReading;
    try {
      const answer = await read();
      if (isStopped) return;
      data = { is: apply ? thisReading.early.reduce(apply, answer) : answer };
      show(data.is);
    } catch {
      // The reader shows its own failure; the next event or start reads again.
    } finally {
      reading = undefined;
    }
    if (thisReading.isOutdated) void readAgain();
  };

  const unsubscribe = subscribe({
    onStarted: () => void readAgain(),
    onEvent: (event) => {
      if (apply && reading) return void reading.early.push(event);
      if (!apply || !data) return void readAgain();
      data = { is: apply(data.is, event) };
      show(data.is);
    },
  });
  return () => {
    isStopped = true;
    unsubscribe();
  };
}

/** News of the same data that come by several ways. */
export const fromAll =
  <Event>(...sources: readonly Subscribe<Event>[]): Subscribe<Event> =>
  (handlers) =>
    stopAll(sources.map((subscribe) => subscribe(handlers)));

/** What the bridge pushes, through one channel or several. They stand as soon as somebody listens. */
export const fromPush =
  <Event>(listen: (tell: (event: Event) => void) => readonly (() => void)[]): Subscribe<Event> =>
  ({ onStarted, onEvent }) => {
    const stops = listen(onEvent);
    onStarted();
    return stopAll(stops);
  };

export const stopAll = (stops: readonly (() => void)[]) => (): void => {
  for (const stop of stops) stop();
};
