/*
 * Draws a search dialog over the page: the typed text goes to a set of sources, and what they find
 * is listed in groups from which one finding is taken by key or click. Whether the dialog is open
 * and what can be done there are one shared value, filled by openPalette and emptied by close.
 * Finder holds the text and the arrow position, gets its groups from useFindings and works out the
 * current finding anew on each render. Choosing closes the dialog first and then opens the
 * finding.
 */
import { Search } from 'lucide-react';
import { type KeyboardEvent, useId, useMemo, useState } from 'react';
import type { Action } from '../../actions/action';
import { actionsInReach, perform } from '../../actions/keyboard';
import { Key } from '../../components/basics/Key';
import { Mark } from '../../components/basics/Mark';
import { classes } from '../../components/classes';
import { useValue, Value } from '../../data/store';
import { Dialog } from '../Dialog';
import { actionSource, askedSources, type Finding, type FindSource, highlight } from './findings';
import { useFindings } from './useFindings';

/** What could be done when the palette was opened; it covers the page, whose actions then rest. */
const offered = new Value<readonly Action[] | undefined>(undefined);

/**
 * An empty list still opens the dialog, since only undefined counts as closed.
 */
export const openPalette = (): void => offered.set(actionsInReach());
const close = () => offered.set(undefined);

/** Finds anything, and does it. */
export function Palette({ sources }: { sources: readonly FindSource[] }) {
  const actions = useValue(offered);
  return (
    <Dialog label="Find anything" isOpen={actions !== undefined} onClose={close}>
      <Finder sources={sources} actions={actions ?? []} />
    </Dialog>
  );
}

interface FinderProps {
  sources: readonly FindSource[];
  actions: readonly Action[];
}

function Finder({ sources, actions }: FinderProps) {
  const listId = useId();
  const [text, setText] = useState('');
  const [index, setIndex] = useState<number>(); // once the arrows have moved
  // The order here is the order of the groups on the screen. The list is remembered because
  // useFindings searches again whenever it gets another array, and keeps its answers by source
  // object: with a new actionSource on each render, earlier answers would no longer be found.
  const allSources = useMemo(() => {
    const standing = (place: FindSource['stands']) => sources.filter(({ stands }) => stands === place);
    return [
      ...standing('first'),
      ...standing(undefined),
      actionSource(actions, perform),
      ...standing('last'),
    ];
  }, [sources, actions]);
  const groups = useFindings(text, allSources);
  const findings = groups.flatMap((group) => group.findings);
  // Until an arrow is pressed, the first finding that fits the typed text is current, so Enter
  // takes no leftover of an earlier text. After that any finding shown can be current. The index
  // is capped because late answers can shorten the list: 7 among 3 findings becomes 2, and with no
  // findings it becomes -1, which finds nothing.
  const current =
    index === undefined
      ? groups.flatMap(({ fitting }) => fitting)[0]
      : findings[Math.min(index, findings.length - 1)];
  // The input names the current option by this id, so it has to be the same one that the Hit
  // carries.
  const idOf = (finding: Finding) => `${listId}-${finding.id}`;

  const choose = (finding: Finding) => {
    close();
    // Nobody waits for the outcome, so a source has to tell of its own failures.
    void finding.open();
  };
  const pressKey = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && findings.length > 0) {
      // Keeps the caret from jumping to the start or end of the text.
      event.preventDefault();
      // Steps from the finding that is current and not from the stored index, which is still
      // undefined at the first arrow. When nothing is current, -1 makes ArrowDown land on the
      // first finding.
      const from = current ? findings.indexOf(current) : -1;
      // Adding the length keeps the remainder from going below zero: with 4 findings, up from 0
      // gives (0 - 1 + 4) % 4 = 3, and down from 3 gives 0.
      setIndex((from + step + findings.length) % findings.length);
    } else if (event.key === 'Enter' && !event.nativeEvent.isComposing && current) {
      // Enter gets here only outside a composition, where it would confirm the characters of an
      // input method.
      event.preventDefault();
      choose(current);
    }
  };

  return (
    <>
      <div className="seek">
        <Search aria-hidden className="dim" />
        <input
          type="text"
          role="combobox"
          className="grow"
          aria-label="Find anything"
          placeholder="Find anything"
          aria-expanded={findings.length > 0}
          aria-controls={listId}
          aria-activedescendant={current && idOf(current)}
          value={text}
          onKeyDown={pressKey}
          onChange={({ currentTarget }) => {
            setText(currentTarget.value);
            // Other text brings other findings, so the arrow position is dropped and the first
            // fitting one leads again.
            setIndex(undefined);
          }}
        />
        <SignHints sources={allSources} />
      </div>
      <div className="hits" id={listId} role="listbox" aria-label="Found">
        {groups.map(({ heading, findings: inGroup }) => (
          <div key={heading} role="group" aria-label={heading}>
            <h3 aria-hidden>{heading}</h3>
            {inGroup.map((finding) => (
              <Hit
                key={finding.id}
                id={idOf(finding)}
                finding={finding}
                words={text}
                isCurrent={finding === current}
                onChoose={() => choose(finding)}
              />
            ))}
          </div>
        ))}
      </div>
      {text && findings.length === 0 && (
        <p className="nothing">Nothing is called “{askedSources(text, allSources).words}”.</p>
      )}
    </>
  );
}

const SIGNS = { '>': 'commands', '@': 'files', '#': 'tasks' } as const;

function SignHints({ sources }: { sources: readonly FindSource[] }) {
  // Sources without a sign fall out through the empty array, and the set shows a sign that several
  // sources share just once.
  const signs = new Set(sources.flatMap(({ sign }) => sign ?? []));
  return [...signs].map((sign) => (
    <kbd key={sign} className="key wide-only">
      {sign} {SIGNS[sign]}
    </kbd>
  ));
}

interface HitProps {
  id: string;
  finding: Finding;
  words: string;
  isCurrent: boolean;
  onChoose: () => void;
}

function Hit({
  id,
  finding: { mark, icon: Icon, title, about, keys },
  words,
  isCurrent,
  onChoose,
}: HitProps) {
  return (
    // The text field keeps the focus and its keys choose here, so only the pointer needs a handler.
    <div
      id={id}
      role="option"
      aria-selected={isCurrent}
      className={classes('hit', isCurrent && 'on')}
      ref={(element) => {
        // This function is a new one on each render, so React calls it again and the hit that has
        // just become current comes into view. React passes null when it lets go of the element,
        // hence the question mark.
        if (isCurrent) element?.scrollIntoView({ block: 'nearest' });
      }}
      onClick={onChoose}
    >
      {mark && <Mark kind={mark} />}
      {Icon && <Icon aria-hidden className="dim" />}
      <span className="cut">
        <Highlighted text={title} words={words} />
      </span>
      <span className="dim cut grow">{about && <Highlighted text={about} words={words} />}</span>
      {isCurrent ? <Key of="enter" /> : keys && <Key of={keys} />}
    </div>
  );
}

function Highlighted({ text, words }: { text: string; words: string }) {
  // The typed text still has its sign here, so it is cut off before matching: ">open" marks "open"
  // in a title.
  return highlight(text, words.replace(/^[>@#]/, '')).map((piece, index) =>
    // The pieces of one text keep their places.
    piece.isMatch ? <mark key={index}>{piece.text}</mark> : piece.text,
  );
}
