import { z } from 'zod';
import type { Artifact } from '../../../shared/types/artifacts';
import { remembered } from '../data/remembered';

/** The version of each document that the person has opened. */
export const seenDocuments = remembered('seenDocuments', z.record(z.string(), z.string()), {});

type Seen = Readonly<Record<string, string>>;

export const hasSeen = (seen: Seen, artifact: Artifact): boolean => seen[artifact.id] === versionOf(artifact);

export const noteSeen = (artifacts: readonly Artifact[]): void =>
  seenDocuments.update((seen) =>
    artifacts.every((artifact) => hasSeen(seen, artifact))
      ? seen
      : { ...seen, ...Object.fromEntries(artifacts.map((artifact) => [artifact.id, versionOf(artifact)])) },
  );

const LONGEST = 200;

/** Enough to tell one report from the next: its beginning, and how much there is of it. */
const versionOf = ({ label, payloadJson }: Artifact): string =>
  `${label}:${payloadJson?.length ?? 0}:${payloadJson?.slice(0, LONGEST) ?? ''}`;
