/**
 * Where in a text a note belongs: its words, and which of several such places. White space does not count, since it
 * differs between what is drawn and what was written.
 */
export interface Passage {
  quote: string;
  /** From 0. */
  occurrence: number;
}

export interface MarkedPassage extends Passage {
  noteId: string;
}

/** As much of the tree of a rendered markdown text as is needed here. */
export interface TextTree {
  type: string;
  value?: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: TextTree[];
}

/** Puts each passage that can still be found into elements with the id of its note. The last one bears its number. */
export const markPassages =
  (passages: readonly MarkedPassage[]) =>
  (tree: TextTree): void => {
    const text = squeeze(textOf(tree));
    for (const { noteId, quote, occurrence } of passages) {
      const words = squeeze(quote);
      const from = startsOf(words, text)[occurrence];
      if (from !== undefined) markRange(tree, { noteId, from, to: from + words.length });
    }
  };

/** What the person has selected in the text below `root`. */
export function selectedPassage(root: HTMLElement, selection: Selection | null): Passage | undefined {
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  if (!range?.intersectsNode(root)) return undefined;
  // Three clicks on the last paragraph select up to whatever comes after the text.
  if (!root.contains(range.startContainer)) range.setStart(root, 0);
  if (!root.contains(range.endContainer)) range.setEnd(root, root.childNodes.length);
  const quote = range.toString().trim();
  if (!quote) return undefined;
  const before = document.createRange();
  before.selectNodeContents(root);
  before.setEnd(range.startContainer, range.startOffset);
  const from = squeeze(before.toString()).length;
  const starts = startsOf(squeeze(quote), squeeze(root.textContent ?? ''));
  return { quote, occurrence: starts.filter((start) => start < from).length };
}

const squeeze = (text: string): string => text.replace(/\s+/g, '');

const textOf = ({ value = '', type, children = [] }: TextTree): string =>
  type === 'text' ? value : children.map(textOf).join('');

function startsOf(words: string, text: string): number[] {
  const starts: number[] = [];
  if (!words) return starts;
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) starts.push(at);
  return starts;
}

interface MarkedRange {
  noteId: string;
  /** Counted without white space. */
  from: number;
  to: number;
}

function markRange(tree: TextTree, { noteId, from, to }: MarkedRange): void {
  let at = 0;
  const visit = (parent: TextTree): void => {
    parent.children = parent.children?.flatMap((node) => {
      if (node.type !== 'text') {
        visit(node);
        return [node];
      }
      const { value = '' } = node;
      const start = at;
      at += squeeze(value).length;
      if (at <= from || start >= to || at === start) return [node];
      const begin = from < start ? 0 : placeOf(value, from - start);
      const end = to > at ? value.length : placeOf(value, to - start - 1) + 1;
      const mark: TextTree = {
        type: 'element',
        tagName: 'span',
        properties: { className: to > at ? ['anchor'] : ['anchor', 'end'], dataNote: noteId },
        children: [{ type: 'text', value: value.slice(begin, end) }],
      };
      const rest = [value.slice(0, begin), value.slice(end)].map((part) => ({ type: 'text', value: part }));
      return [rest[0]!, mark, rest[1]!].filter((part) => part.value !== '');
    });
  };
  visit(tree);
}

/** Of the character before which there are `count` others, white space aside. */
function placeOf(text: string, count: number): number {
  let passed = 0;
  for (let index = 0; index < text.length; index++) {
    if (/\s/.test(text.charAt(index))) continue;
    if (passed === count) return index;
    passed += 1;
  }
  return text.length;
}
