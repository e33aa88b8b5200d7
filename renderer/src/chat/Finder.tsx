/*
 * Searches one conversation and scrolls its list to the place found. The transcript returns the
 * matching places, the chosen place is read in until its item is known, and the row with that
 * item's id is scrolled to once it exists. The search opens by its key or by words set in
 * soughtWords for this panel, and closing it resets both. Marking the words is separate from this
 * and covers just the text that is drawn at the moment.
 */
import { useQuery } from '@tanstack/react-query';
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useActions } from '../actions/keyboard';
import { Button } from '../components/basics/Button';
import { Field } from '../components/basics/Field';
import { useValue, Value } from '../data/store';
import type { Row, RowList } from './rows';
import { transcriptOf } from './useTranscript';

interface FinderProps {
  panelId: string;
  rows: readonly Row[];
  list: RowList;
  onFound: () => void;
}

/** What somebody looked for elsewhere and wants to see in this chat. */
export const soughtWords = new Value<{ panelId: string; words: string } | undefined>(undefined);

/** Finds words in the whole conversation, however little of it has been read so far. */
export function Finder(props: FinderProps) {
  const [isOpen, setOpen] = useState(false);
  const sought = useValue(soughtWords);
  const isSought = sought?.panelId === props.panelId;
  const close = () => {
    setOpen(false);
    // Words meant for another panel are left alone, so closing this search does not cancel that
    // one.
    if (isSought) soughtWords.set(undefined);
  };
  useActions([
    {
      id: 'chat.find',
      label: 'Find in this conversation',
      keys: 'mod+f',
      icon: Search,
      run: () => setOpen(true),
    },
  ]);
  if (!isOpen && !isSought) return null;
  const words = isSought ? sought.words : '';
  // The key makes a new component when the sought words change. The field takes them only as its
  // first value, so without it the old words would stay.
  return <OpenFinder key={words} {...props} soughtWords={words} onClose={close} />;
}

interface OpenFinderProps extends FinderProps {
  soughtWords: string;
  onClose: () => void;
}

function OpenFinder({ panelId, rows, list, onFound, soughtWords: sought, onClose }: OpenFinderProps) {
  const [words, setWords] = useState(sought);
  const wanted = words.trim();
  const { data: places } = useQuery({
    queryKey: ['found', panelId, wanted],
    queryFn: () => transcriptOf(panelId).find(wanted),
    enabled: wanted !== '',
    gcTime: 0, // the agent goes on talking
  });
  // The newest place first, as one looks back from the end.
  const [stepsBack, setStepsBack] = useState(0);
  // With 5 places, 0 steps back gives index 4, shown as "5 of 5", and 1 step gives index 3. The
  // remainder keeps the index in range if a new result holds fewer places.
  const index = places && places.length > 0 ? places.length - 1 - (stepsBack % places.length) : -1;
  const place = places?.[index];
  const [foundId, setFoundId] = useState<string>();
  useEffect(() => {
    if (place === undefined) return;
    // Reading down to an older place can take longer than to the next one chosen. The cleanup
    // marks it late, so its answer cannot replace the newer one.
    let isLate = false;
    void transcriptOf(panelId)
      .readDownTo(place)
      .then((item) => !isLate && setFoundId(item?.id));
    return () => {
      isLate = true;
    };
  }, [place, panelId]);
  // This is -1 until the found item has its row. The effect below runs again when the row appears
  // or its index moves.
  const row = rows.findIndex(({ key }) => key === foundId);
  useEffect(() => {
    if (row < 0) return;
    onFound();
    list.scrollToIndex(row, { align: 'center' });
    // What one has found stays, whatever is drawn anew.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [row, list]);
  // Without a dependency list this runs after each render here, since newly drawn rows bring text
  // nodes that have no ranges yet.
  useEffect(() => highlightWords(list.scrollElement, wanted));
  // The highlight registry belongs to the document and would keep the marks after the search is
  // closed.
  useEffect(() => () => void CSS.highlights.delete(HIGHLIGHT), []);

  // Adding the length keeps a step forward from going negative: with 3 places, 0 steps and -1 give
  // 2, the oldest place. The fallback to 1 avoids a remainder by zero, which would be NaN.
  const step = (by: number) =>
    setStepsBack((steps) => (steps + by + (places?.length ?? 1)) % (places?.length || 1));
  const pressKey = (event: KeyboardEvent) => {
    if (event.key === 'Enter') step(event.shiftKey ? -1 : 1);
    else if (event.key === 'Escape') onClose();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <search className="find" onKeyDown={pressKey}>
      <Field
        autoFocus
        label="Find in this conversation"
        icon={Search}
        className="grow"
        value={words}
        onChange={({ currentTarget }) => {
          setWords(currentTarget.value);
          setStepsBack(0);
        }}
      />
      <span className="dim" role="status">
        {places && (places.length > 0 ? `${index + 1} of ${places.length}` : 'Not found')}
      </span>
      <Button look="bare" isSmall icon={X} aria-label="Close" onClick={onClose} />
    </search>
  );
}

const HIGHLIGHT = 'found';

/** Marks the words where they are drawn, without touching what draws them. */
function highlightWords(element: HTMLElement | null, words: string): void {
  const ranges: Range[] = [];
  if (element && words) {
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    const wanted = words.toLowerCase();
    for (let node = texts.nextNode(); node; node = texts.nextNode()) {
      const text = node.nodeValue?.toLowerCase() ?? '';
      // The search goes on behind each match, so ranges do not overlap: "aa" in "aaaa" is marked
      // at 0 and 2. Words that run across two text nodes are not marked.
      for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) {
        const range = new Range();
        range.setStart(node, at);
        range.setEnd(node, at + wanted.length);
        ranges.push(range);
      }
    }
  }
  CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
}
