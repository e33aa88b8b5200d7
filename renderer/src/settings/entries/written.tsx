import { type ComponentType, useEffect, useRef, useState } from 'react';
import { Field, TextArea } from '../../components/basics/Field';
import { showToast } from '../../overlays/toastMessages';
import { useIsShown } from '../../overlays/useIsShown';
import type { UseHeld } from '../held';
import type { Setting, SettingText } from '../setting';
import { SettingRow, useEntry } from './SettingRow';

/** What a person has typed, as a value, or the sentence that says what is wrong with it. */
export type Reading<Value> = { value: Value | undefined } | { objection: string };

interface WrittenText<Value> extends SettingText {
  useHeld: UseHeld<Value>;
  toText: (value: Value) => string;
  fromText: (text: string) => Reading<Value>;
  /** Several lines. */
  isLong?: boolean;
  /** What the field is as wide as, in characters; all there is without it. */
  width?: number;
  /** Beside the field: a unit, or another way to fill it. */
  Beside?: ComponentType<{ value: Value; save: (value: Value | undefined) => Promise<unknown> }>;
}

/** After this pause a text counts as written. Leaving the field or Enter says so at once. */
const PAUSE_MS = 700;

/** Something that is typed. */
export function written<Value>({
  useHeld,
  toText,
  fromText,
  isLong,
  width,
  Beside,
  ...text
}: WrittenText<Value>): Setting {
  const Entry = () => {
    const held = useHeld();
    const { save, row } = useEntry(held, toText);
    const isShown = useIsShown();
    const typing = useTyping(toText(held.value), (typed) => {
      const reading = fromText(typed);
      if (!('objection' in reading)) return save(reading.value);
      if (!isShown()) showToast({ text: `“${text.name}” stays as it was. ${reading.objection}` });
      return reading.objection;
    });
    const input = {
      label: text.name,
      value: typing.text,
      placeholder: toText(held.usual),
      onBlur: typing.settle,
    };
    const Input = isLong ? TextArea : Field;
    return (
      <SettingRow
        of={text}
        {...row}
        usual={toText(held.usual) ? row.usual : undefined}
        refusal={typing.objection ?? row.refusal}
        isTall={width === undefined}
      >
        <div className="row-x entry" style={width ? { width: `${width}ch` } : undefined}>
          <Input
            {...input}
            className={typing.objection ? 'grow bad' : 'grow'}
            aria-invalid={typing.objection !== undefined || undefined}
            onChange={({ currentTarget }: { currentTarget: { value: string } }) =>
              typing.write(currentTarget.value)
            }
            onKeyDown={({ key }: { key: string }) => key === 'Enter' && !isLong && typing.settle()}
          />
          {Beside && <Beside value={held.value} save={save} />}
        </div>
      </SettingRow>
    );
  };
  return { ...text, Entry };
}

/** The text while it is being written. `take` keeps it, or answers why it cannot. */
function useTyping(saved: string, take: (text: string) => string | Promise<boolean>) {
  const [typed, setTyped] = useState<string>();
  const [objection, setObjection] = useState<string>();
  const latest = useRef(() => {});
  const keep = async () => {
    if (typed === undefined) return false;
    const outcome = take(typed);
    setObjection(typeof outcome === 'string' ? outcome : undefined);
    return typeof outcome !== 'string' && outcome;
  };
  useEffect(() => {
    latest.current = () => void keep();
  });

  useEffect(() => {
    if (typed === undefined) return;
    const pause = setTimeout(() => latest.current(), PAUSE_MS);
    return () => clearTimeout(pause);
  }, [typed]);
  useEffect(() => () => latest.current(), []); // whoever closes the settings has written it, too

  const settle = async () => {
    // What was refused stays, and what has been typed since.
    if (await keep()) setTyped((now) => (now === typed ? undefined : now));
  };
  return { text: typed ?? saved, objection, write: setTyped, settle: () => void settle() };
}

/** A line of text. Empty, it goes back to the usual one. */
export const asText = {
  toText: (value: string) => value,
  fromText: (text: string): Reading<string> => ({ value: text.trim() || undefined }),
};

/** One entry a line. */
export const asLines = {
  toText: (lines: string[]) => lines.filter((line) => typeof line === 'string').join('\n'),
  fromText: (text: string): Reading<string[]> => {
    const lines = text
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean);
    return { value: lines.length > 0 ? lines : undefined };
  },
};

export function asNumber(least: number, most: number) {
  return {
    toText: String,
    fromText: (text: string): Reading<number> => {
      if (!text.trim()) return { value: undefined };
      const value = Number(text);
      return Number.isInteger(value) && value >= least && value <= most
        ? { value }
        : { objection: `Enter a whole number from ${least} to ${most.toLocaleString('en')}.` };
    },
  };
}

const PORT_MAX = 65_535;

/** Ports, with commas between them. */
export const asPorts = {
  toText: (ports: number[]) => ports.join(', '),
  fromText: (text: string): Reading<number[]> => {
    const words = text.split(/[\s,]+/).filter(Boolean);
    const wrong = words.find((word) => !/^\d+$/.test(word) || Number(word) < 1 || Number(word) > PORT_MAX);
    if (wrong) return { objection: `"${wrong}" is no port. Ports are numbers from 1 to 65,535.` };
    return { value: words.length > 0 ? [...new Set(words.map(Number))] : undefined };
  },
};
