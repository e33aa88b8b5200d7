/** What an agent is told about comments on its prototype. */
import type { ElementRung, FeedbackAnchor } from '../../../../shared/types/feedback';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';

export interface SentComment {
  anchorJson: string;
  body: string;
}

/**
 * The closing paragraph carries both ids, because the agent has to hand them back when it
 * acknowledges the batch.
 */
export function buildDesignRevisionPrompt(
  batchId: string,
  attemptId: string,
  comments: readonly SentComment[],
): string {
  const told = comments.map(({ anchorJson, body }, index) => {
    // An unreadable anchor leaves out the place but not the number or the text, so the count in
    // the opening sentence still holds.
    const anchor = parseAnchor(anchorJson);
    return [`### Comment ${index + 1}`, ...(anchor ? [renderAnchor(anchor)] : []), body].join('\n\n');
  });
  return [
    comments.length === 1
      ? 'I have a comment on the prototype. Please revise the page.'
      : `I have ${comments.length} comments on the prototype. Please revise the page.`,
    ...told,
    'Report the page when it is changed, save the design spec that goes with it, and then call ' +
      `\`halvoran_ack_design_feedback\` with batch_id "${batchId}" and attempt_id "${attemptId}".`,
  ].join('\n\n');
}

/** Repairs what it can: even without its place, a comment has to arrive. Null for nothing that could be a place. */
export function parseAnchor(anchorJson: string): FeedbackAnchor | null {
  const stored = parsedJson(anchorJson);
  if (!isRecord(stored)) return null;
  const { kind, designId, ancestorStack, pickedIndex, quote, occurrence, bodyHash } = stored;
  if (kind === 'element') {
    if (!Array.isArray(ancestorStack) || ancestorStack.length === 0) return null;
    // A bad index costs the exact pick, not the anchor: with three rungs, 7 becomes 2, while -1
    // and 1.5 become 0.
    const isIndex = typeof pickedIndex === 'number' && Number.isInteger(pickedIndex) && pickedIndex >= 0;
    return {
      kind,
      designId: textOrNull(designId),
      ancestorStack: ancestorStack.map(toRung),
      pickedIndex: isIndex ? Math.min(pickedIndex, ancestorStack.length - 1) : 0,
    };
  }
  // The quote is the one part that a text anchor cannot do without; the other two have defaults.
  // An empty quote passes, and renderAnchor puts a note in its place.
  if (typeof quote !== 'string') return null;
  return {
    quote,
    occurrence: typeof occurrence === 'number' ? occurrence : 0,
    bodyHash: typeof bodyHash === 'string' ? bodyHash : '',
  };
}

export function renderAnchor(anchor: FeedbackAnchor): string {
  // Tells the two shapes apart: parseAnchor sets kind on element anchors and leaves it off quotes.
  if ('kind' in anchor) {
    const { ancestorStack, pickedIndex } = anchor;
    const picked = ancestorStack[pickedIndex];
    // The path names the last rung of the stack first. The stack is copied because reverse works
    // in place, and pickedIndex counts from the original order.
    return [
      `Commented element: ${picked ? renderRung(picked) : '(unresolved)'}`,
      `Path: ${[...ancestorStack].reverse().map(renderRung).join(' › ')}`,
    ].join('\n');
  }
  if (!anchor.quote) return '(no excerpt captured)';
  // Every line gets its own mark, or a quote of several lines would run into the comment's text
  // after the first.
  return anchor.quote
    .split('\n')
    .map((line) => `> ${line}`)
    .join('\n');
}

function renderRung({ tag, designId, label }: ElementRung): string {
  const name = designId === null ? '' : ` data-design-id="${designId}"`;
  return `<${tag}${name}>${label === null ? '' : ` “${label}”`}`;
}

/**
 * A malformed rung becomes a nameless 'element' and is not dropped, since dropping it would shift
 * the rungs that pickedIndex counts.
 */
function toRung(value: unknown): ElementRung {
  const { tag, designId, label } = isRecord(value) ? value : {};
  return {
    tag: typeof tag === 'string' ? tag : 'element',
    designId: textOrNull(designId),
    label: textOrNull(label),
  };
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
