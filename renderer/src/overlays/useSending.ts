import { type FormEvent, useState } from 'react';
import { reasonOf } from '../data/answers';
import { showRefusal } from './toastMessages';
import { useIsShown } from './useIsShown';

/**
 * For a form: sends it once at a time. When `send` rejects, what was entered stays, with the reason. Somebody who has
 * closed it meanwhile still learns the reason, and `onSent` closes nothing that they have opened since.
 */
export function useSending<Answer>(send: () => Promise<Answer>, onSent: (answer: Answer) => void) {
  const [error, setError] = useState<unknown>();
  const [isUnderWay, setUnderWay] = useState(false);
  const isShown = useIsShown();
  const submit = async (event?: FormEvent) => {
    event?.preventDefault();
    if (isUnderWay) return;
    setUnderWay(true);
    setError(undefined);
    try {
      const answer = await send();
      if (isShown()) onSent(answer);
    } catch (refused) {
      if (isShown()) setError(refused);
      else showRefusal(refused);
    }
    setUnderWay(false);
  };
  return {
    error,
    refusal: error === undefined ? undefined : reasonOf(error),
    isUnderWay,
    submit: (event?: FormEvent) => void submit(event),
  };
}
