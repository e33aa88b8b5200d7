import { type FocusEvent, useEffect, useState } from 'react';

/** Nothing that one can see has the focus, for example because it stood on the screen before. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  return !focused || focused === document.body || !focused.checkVisibility();
}

/** For a text that was begun before: browsers put the caret in front of what they have not seen written. */
export function continueText({ currentTarget }: FocusEvent<HTMLTextAreaElement>): void {
  const { selectionEnd, textLength } = currentTarget;
  if (selectionEnd === 0) currentTarget.setSelectionRange(textLength, textLength);
}

/** For a field that opens in place: when it goes, whoever came from somewhere is there again. */
export function useFocusBack(): void {
  const [before] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (isFocusFree() && before instanceof HTMLElement) before.focus();
    },
    [before],
  );
}
