import { RotateCcw } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { classes } from '../../components/classes';
import { reasonOf } from '../../data/answers';
import { useValue } from '../../data/store';
import { showRefusal } from '../../overlays/toastMessages';
import { useIsShown } from '../../overlays/useIsShown';
import type { Held } from '../held';
import type { SettingText } from '../setting';
import { soughtSetting } from '../sought';

interface SettingRowProps {
  of: SettingText;
  /** Why the entry cannot be kept. */
  refusal?: string;
  /** The usual value in words, once another one counts. */
  usual?: string;
  onReset?: () => void;
  /** The entry needs a line of its own. */
  isTall?: boolean;
  children: ReactNode;
}

/** A setting's name and what it does, with its value at the right. */
export function SettingRow({ of, refusal, usual, onReset, isTall, children }: SettingRowProps) {
  const row = useRef<HTMLDivElement>(null);
  const isSought = useValue(soughtSetting) === of.id;
  useEffect(() => {
    if (!isSought) return;
    row.current?.scrollIntoView({ block: 'center' });
    row.current?.querySelector<HTMLElement>('button, input, textarea')?.focus();
    soughtSetting.set(undefined);
  }, [isSought]);
  return (
    <div className={classes('setting', isTall && 'tall')} ref={row}>
      <div className="grow">
        {of.name}
        {of.about && <p>{of.about}</p>}
      </div>
      {usual !== undefined && onReset && (
        <Button
          look="bare"
          isSmall
          icon={RotateCcw}
          aria-label={`${of.name}: usually ${usual}, back to it`}
          onClick={onReset}
        >
          usually {usual}
        </Button>
      )}
      {children}
      {refusal && <EntryError>{refusal}</EntryError>}
    </div>
  );
}

/** Saves what the person chooses, and keeps the sentence with which it was refused. */
export function useEntry<Value>(held: Held<Value>, inWords: (value: Value) => string) {
  const [refusal, setRefusal] = useState<string>();
  const isShown = useIsShown();
  /** False when it was refused. */
  const save = async (value: Value | undefined): Promise<boolean> => {
    try {
      await held.save(value);
      setRefusal(undefined);
      return true;
    } catch (error) {
      if (isShown()) setRefusal(reasonOf(error));
      else showRefusal(error);
      return false;
    }
  };
  const isUsual = JSON.stringify(held.value) === JSON.stringify(held.usual);
  return {
    save,
    row: {
      refusal,
      usual: isUsual ? undefined : inWords(held.usual),
      onReset: () => void save(undefined),
    },
  };
}
