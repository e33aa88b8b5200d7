import { type RefObject, useEffect } from 'react';

/** Tells what the person has marked in the element, and when it is nothing any more. */
export function useSelectedText(element: RefObject<Element | null>, onSelect: (text: string) => void): void {
  useEffect(() => {
    const tell = () => {
      const selection = getSelection();
      const isHere = element.current?.contains(selection?.anchorNode ?? null);
      onSelect(isHere ? String(selection) : '');
    };
    document.addEventListener('selectionchange', tell);
    return () => document.removeEventListener('selectionchange', tell);
  }, [element, onSelect]);
}
