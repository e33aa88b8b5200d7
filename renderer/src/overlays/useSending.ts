import { type FormEvent, useState } from 'react';
import { reasonOf } from '../data/answers';
import { showRefusal } from './toastMessages';
import { useIsShown } from './useIsShown';

/**
 * For a form: sends it once at a time. When `send` rejects, what was entered stays, with the reason. Somebody who has
 * closed it meanwhile still learns the reason, and `onSent` closes nothing that they have opened since.
 */
export function useSending(send: () => Promise<unknown>, onSent: () => void) {
  const [refusal, setRefusal] = useState<string>();
  const [isUnderWay, setUnderWay] = useState(false);
  const isShown = useIsShown();
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isUnderWay) return;
    setUnderWay(true);
    setRefusal(undefined);
    try {
      await send();
      if (isShown()) onSent();
    } catch (error) {
      if (isShown()) setRefusal(reasonOf(error));
      else showRefusal(error);
    }
    setUnderWay(false);
  };
  return { refusal, isUnderWay, submit: (event: FormEvent) => void submit(event) };
}
