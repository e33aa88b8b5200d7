import type { EventEmitter } from 'node:events';

/** For a subscription whose caller gave no signal. */
export const NEVER_ABORTED = new AbortController().signal;

/**
 * The payloads that an emitter emits under one name. Each iteration gets all of them from its first pull on, none lost
 * or doubled while the consumer is busy, and no listener outlives it.
 */
export function eventToAsyncIterable<Payload>(
  emitter: EventEmitter,
  eventName: string,
  signal: AbortSignal,
): { [Symbol.asyncIterator]: () => AsyncGenerator<Payload, void, undefined> } {
  return { [Symbol.asyncIterator]: () => follow(emitter, eventName, signal) };
}

async function* follow<Payload>(
  emitter: EventEmitter,
  eventName: string,
  signal: AbortSignal,
): AsyncGenerator<Payload, void, undefined> {
  if (signal.aborted) return;
  const waitingPayloads: Payload[] = [];
  let wakeUp: (() => void) | undefined;
  const wake = () => wakeUp?.();
  const keep = (payload: Payload) => {
    waitingPayloads.push(payload);
    wake();
  };

  emitter.on(eventName, keep);
  signal.addEventListener('abort', wake, { once: true });
  try {
    while (!signal.aborted) {
      if (waitingPayloads.length > 0) yield waitingPayloads.shift() as Payload;
      else
        await new Promise<void>((resolve) => {
          wakeUp = resolve;
        });
    }
  } finally {
    emitter.off(eventName, keep);
    signal.removeEventListener('abort', wake);
  }
}

/**
 * At most `hz` values per second, each the latest one. A value waits for one whole interval, and while none
 * waits there is no timer.
 */
export function throttleAsyncIterator<Value>(
  source: AsyncIterable<Value>,
  hz: number,
  signal?: AbortSignal,
): AsyncGenerator<Value, void, undefined> {
  return collectAsyncIterator(source, 1000 / hz, signal, (_older: Value | undefined, value) => value);
}

/** Everything that arrived within `intervalMs`, as one list. */
export function batchAsyncIterator<Value>(
  source: AsyncIterable<Value>,
  intervalMs: number,
  signal?: AbortSignal,
): AsyncGenerator<Value[], void, undefined> {
  return collectAsyncIterator(source, intervalMs, signal, (batch: Value[] = [], value) => {
    batch.push(value);
    return batch;
  });
}

/** Holds what arrives for one interval. `merge` makes one output of what is held and what is new. */
async function* collectAsyncIterator<Value, Output>(
  source: AsyncIterable<Value>,
  intervalMs: number,
  signal: AbortSignal | undefined,
  merge: (held: Output | undefined, value: Value) => Output,
): AsyncGenerator<Output, void, undefined> {
  if (signal?.aborted) return;
  const iterator = source[Symbol.asyncIterator]();
  let held: { output: Output } | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isDue = false;
  let end: { failure?: unknown } | undefined;
  let wakeUp: (() => void) | undefined;
  const wake = () => wakeUp?.();

  const holdAll = async () => {
    for (let step = await iterator.next(); !step.done; step = await iterator.next()) {
      if (!held) timer = setTimeout(release, intervalMs);
      held = { output: merge(held?.output, step.value) };
    }
  };
  const release = () => {
    isDue = true;
    wake();
  };
  const finish = (reason: { failure?: unknown }) => {
    end = reason;
    wake();
  };
  holdAll().then(
    () => finish({}),
    (failure: unknown) => finish({ failure }),
  );

  signal?.addEventListener('abort', wake, { once: true });
  try {
    while (!signal?.aborted) {
      if (held && isDue) {
        const { output } = held;
        held = undefined;
        isDue = false;
        yield output;
      } else if (end && !held) {
        if ('failure' in end) throw end.failure;
        return;
      } else {
        await new Promise<void>((resolve) => {
          wakeUp = resolve;
        });
      }
    }
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', wake);
    // A read that never settles is left behind; waiting for it would keep the subscription open.
    if (!end) Promise.resolve(iterator.return?.()).catch(() => {});
  }
}
