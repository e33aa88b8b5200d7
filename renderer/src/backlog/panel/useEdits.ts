/*
 * Keeps the unsaved edits of one item as a JSON draft under a key made from its id. Reading turns
 * the draft into `Edits`, and each change writes the whole set back.
 */
import { useMemo } from 'react';
import { z } from 'zod';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { draftOf, useDraft } from '../../data/useDraft';
import { type Edits, TEXT_FIELDS, withoutSaved } from './edits';

const editsSchema = z.partialRecord(z.enum(TEXT_FIELDS), z.object({ from: z.string(), to: z.string() }));

/**
 * A draft that does not fit the schema counts as no edits.
 */
const read = (draft: string): Edits => editsSchema.safeParse(parsedJson(draft)).data ?? {};
const written = (edits: Edits): string => (Object.keys(edits).length > 0 ? JSON.stringify(edits) : '');

/** What the person is changing. It survives closing the panel and the window. */
export function useEdits({ id }: BacklogTaskItem) {
  const key = `entity:${id}`;
  const [draft, write] = useDraft(key);
  return {
    edits: useMemo(() => read(draft), [draft]),
    change: (next: Edits) => write(written(next)),
    // Works on the draft as it is at that moment, not on the rendered `edits`, so text typed
    // during the save is kept.
    settle: (saved: Edits) => draftOf(key).update((now) => written(withoutSaved(read(now), saved))),
  };
}
