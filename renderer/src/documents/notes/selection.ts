import { type Passage, selectedPassage } from './passages';

export interface Selected extends Passage {
  /** How far below the top of the text it begins. */
  top: number;
}

export function selectedIn(text: HTMLElement): Selected | undefined {
  const selection = getSelection();
  const passage = selectedPassage(text, selection);
  if (!selection || !passage) return undefined;
  const { top } = selection.getRangeAt(0).getBoundingClientRect();
  const origin = text.closest('.noted') ?? text;
  return { ...passage, top: top - origin.getBoundingClientRect().top };
}

/** For those without a mouse: the next or the previous paragraph. Shift and the arrows make it longer or shorter. */
export function selectBlock(text: HTMLElement, step: number): void {
  const blocks = [...text.querySelectorAll('p, li, pre, td, th')].filter(
    (block) => !block.querySelector('p, li, pre') && block.textContent?.trim(),
  );
  const selection = getSelection();
  const current = blocks.findIndex((block) => block.contains(selection?.anchorNode ?? null));
  const next = blocks[current < 0 ? 0 : current + step];
  if (!next) return;
  selection?.selectAllChildren(next);
  next.scrollIntoView({ block: 'nearest' });
}
