import { type FormEvent, useState } from 'react';
import { reasonOf } from '../data/answers';

/** For a form: sends it once at a time. When `send` rejects, what was entered stays, with the reason. */
export function useSending(send: () => Promise<unknown>) {
  const [refusal, setRefusal] = useState<string>();
  const [isUnderWay, setUnderWay] = useState(false);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isUnderWay) return;
    setUnderWay(true);
    setRefusal(undefined);
    try {
      await send();
    } catch (error) {
      setRefusal(reasonOf(error));
    }
    setUnderWay(false);
  };
  return { refusal, isUnderWay, submit: (event: FormEvent) => void submit(event) };
}
