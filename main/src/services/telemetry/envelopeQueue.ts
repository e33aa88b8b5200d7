import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Envelope, OfflineStore } from '@sentry/core';
import PQueue from 'p-queue';
import { isRecord } from '../../../../shared/utils/isRecord';
import { replaceFile } from '../../utils/replaceFile';
import { loadSentry } from './sentry';

export const QUEUE_INDEX = 'queue-v2.json';

/** A machine that stays offline must not fill its disk. The oldest reports go first. */
const MAX_STORED = 100;

/**
 * Reports that could not be sent yet: an index, and beside it one file for each. Two queues on one folder would
 * overwrite each other's index.
 */
export class EnvelopeQueue implements OfflineStore {
  private readonly oneByOne = new PQueue({ concurrency: 1 });

  constructor(private readonly folder: string) {}

  push(envelope: Envelope): Promise<void> {
    return this.store(envelope, (ids, id) => [...ids, id]);
  }

  unshift(envelope: Envelope): Promise<void> {
    return this.store(envelope, (ids, id) => [id, ...ids]);
  }

  /** Never rejects: the client asks from a timer, where nobody could catch it. */
  shift(): Promise<Envelope | undefined> {
    return this.oneByOne.add(async () => {
      for (const id of await readQueuedEnvelopeIds(this.folder)) {
        const envelope = await this.take(id).catch(() => undefined); // unreadable: the next one may do
        if (envelope) return envelope;
      }
      return undefined;
    });
  }

  private store(envelope: Envelope, place: (ids: string[], id: string) => string[]): Promise<void> {
    return this.oneByOne.add(async () => {
      const id = envelopeEventId(envelope) ?? randomUUID();
      await replaceFile(join(this.folder, id), loadSentry().serializeEnvelope(envelope));
      const ids = place(await readQueuedEnvelopeIds(this.folder), id);
      await this.writeIndex(ids.slice(-MAX_STORED));
      await Promise.all(ids.slice(0, -MAX_STORED).map((dropped) => this.removeBody(dropped)));
    });
  }

  private async take(id: string): Promise<Envelope> {
    const ids = await readQueuedEnvelopeIds(this.folder);
    await this.writeIndex(ids.filter((other) => other !== id));
    const body = await readFile(join(this.folder, id));
    await this.removeBody(id);
    return loadSentry().parseEnvelope(body);
  }

  private removeBody(id: string): Promise<void> {
    return rm(join(this.folder, id), { force: true });
  }

  private writeIndex(ids: string[]): Promise<void> {
    return replaceFile(join(this.folder, QUEUE_INDEX), JSON.stringify(ids.map((id) => ({ id }))));
  }
}

/** Oldest first. A missing or damaged index holds none. */
export async function readQueuedEnvelopeIds(folder: string): Promise<string[]> {
  try {
    const index: unknown = JSON.parse(await readFile(join(folder, QUEUE_INDEX), 'utf8'));
    const ids: unknown[] = Array.isArray(index) ? index.filter(isRecord).map(({ id }) => id) : [];
    return ids.filter((id): id is string => typeof id === 'string' && /^[\w-]+$/.test(id)); // a file's name
  } catch {
    return [];
  }
}

export function envelopeEventId([headers]: Envelope): string | undefined {
  return 'event_id' in headers && typeof headers.event_id === 'string' ? headers.event_id : undefined;
}
