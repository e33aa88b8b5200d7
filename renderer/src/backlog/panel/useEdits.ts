import { useMemo } from 'react';
import { z } from 'zod';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { useDraft } from '../../data/useDraft';
import { type Edits, TEXT_FIELDS } from './edits';

const editsSchema = z.partialRecord(z.enum(TEXT_FIELDS), z.object({ from: z.string(), to: z.string() }));

/** What the person is changing. It survives closing the panel and the window. */
export function useEdits({ id }: BacklogTaskItem): [edits: Edits, change: (edits: Edits) => void] {
  const [draft, write] = useDraft(`entity:${id}`);
  const edits = useMemo(() => editsSchema.safeParse(parsedJson(draft)).data ?? {}, [draft]);
  const change = (next: Edits) => write(Object.keys(next).length > 0 ? JSON.stringify(next) : '');
  return [edits, change];
}
