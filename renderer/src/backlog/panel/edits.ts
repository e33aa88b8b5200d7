import type { BacklogTaskItem } from '../../../../shared/types/backlog';

export const TEXT_FIELDS = ['title', 'summary', 'body'] as const;
export type TextField = (typeof TEXT_FIELDS)[number];

/** What the person has changed and not saved yet, with the text that they began from. */
export type Edits = Partial<Record<TextField, { from: string; to: string }>>;

type Texts = Pick<BacklogTaskItem, TextField>;

export const textNow = (item: Texts, edits: Edits, field: TextField): string =>
  edits[field]?.to ?? item[field] ?? '';

export function withEdit(edits: Edits, item: Texts, field: TextField, to: string): Edits {
  const { [field]: edit, ...others } = edits;
  const from = edit?.from ?? item[field] ?? '';
  return to === from ? others : { ...others, [field]: { from, to } };
}

/** What somebody else has changed under the person's hands. One of the two texts has to go. */
export const clashes = (edits: Edits, item: Texts): TextField[] =>
  TEXT_FIELDS.filter((field) => {
    const edit = edits[field];
    const stored = item[field] ?? '';
    return edit && stored !== edit.from && stored !== edit.to;
  });

/** The person's text stays, although they began from another one. */
export function keepMine(edits: Edits, item: Texts, field: TextField): Edits {
  const edit = edits[field];
  return edit ? { ...edits, [field]: { ...edit, from: item[field] ?? '' } } : edits;
}

export function takeTheirs(edits: Edits, field: TextField): Edits {
  const { [field]: _, ...others } = edits;
  return others;
}

/** After `saved` was taken: what the person has typed meanwhile, which goes on from there. */
export function withoutSaved(edits: Edits, saved: Edits): Edits {
  const left: Edits = {};
  for (const field of TEXT_FIELDS) {
    const [edit, sent] = [edits[field], saved[field]];
    if (edit && edit.to !== sent?.to) left[field] = { ...edit, from: sent?.to ?? edit.from };
  }
  return left;
}

/** What is sent. The texts that the person did not touch are left to whoever did. */
export const patchOf = (edits: Edits): Partial<Record<TextField, string>> =>
  Object.fromEntries(Object.entries(edits).map(([field, { to }]) => [field, to]));
