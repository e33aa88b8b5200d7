import { useEffect } from 'react';
import { z } from 'zod';
import { remembered } from '../../data/remembered';
import { pushes } from '../../data/requests';
import { useValue } from '../../data/store';

const noteSchema = z.object({
  id: z.string(),
  path: z.string(),
  /** On a line that is gone, its number from before. */
  isOnRemoved: z.boolean(),
  number: z.number(),
  /** The line itself, by which its note finds it again. */
  line: z.string(),
  text: z.string(),
  /** One is written at a time. Its text is kept with every letter. */
  state: z.enum(['writing', 'draft', 'sent']),
});

const reviewSchema = z.object({
  /** By path, the fingerprints of what the person has read. */
  seen: z.record(z.string(), z.array(z.string())),
  notes: z.array(noteSchema),
});

export type Note = z.infer<typeof noteSchema>;
export type Review = z.infer<typeof reviewSchema>;

const NOTHING_YET: Review = { seen: {}, notes: [] };

/** What the person has read and noted, by session. */
const reviews = remembered('reviews', z.record(z.string(), reviewSchema), {});

export const useReview = (sessionId: string): Review => useValue(reviews)[sessionId] ?? NOTHING_YET;

export const currentReview = (sessionId: string): Review => reviews.get()[sessionId] ?? NOTHING_YET;

export const updateReview = (sessionId: string, change: (review: Review) => Review): void =>
  reviews.update((all) => ({ ...all, [sessionId]: change(currentReview(sessionId)) }));

/** A session that was put away needs none of this any more. */
export const useForgetfulReviews = (): void =>
  useEffect(
    () =>
      pushes.sessions.onDeleted(({ id }) =>
        reviews.update((all) => Object.fromEntries(Object.entries(all).filter(([key]) => key !== id))),
      ),
    [],
  );
