/*
 * Lays out all that is known about one inbox item: where it comes from, what is asked, the text,
 * the tool's input, the facts of a finding and the outcome. Words from the ask come before words
 * from the item, so an item without an ask can still be read. The answers are not built here;
 * OpenItem passes them in as children, and they come last.
 */
import type { ReactNode } from 'react';
import { ASK_USER_QUESTION_RECOVERY_SOURCE, type ReviewItem } from '../../../shared/types/reviews';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import type { Ask } from '../asks/ask';
import { Line } from '../components/basics/Line';
import { Markdown } from '../components/documents/Markdown';
import { ago } from '../components/time';
import type { AskOrigin } from './asks/origin';
import { placeInWords } from './findingActions';
import { finderOf, locationsOf, outcomeInWords, textOf, titleOf, toolCallOf } from './itemInWords';
import { ToolSubject } from './ToolSubject';

interface ItemDetailProps {
  item: ReviewItem;
  origin: AskOrigin;
  /** What is asked, when somebody waits for an answer. */
  ask: Ask | undefined;
  children?: ReactNode;
}

/** Everything that one needs to judge an item. */
export function ItemDetail({ item, origin, ask, children }: ItemDetailProps) {
  const call = toolCallOf(item);
  // The ask goes first and the tool call fills in only for null or undefined. An empty text in the
  // ask is kept, and then no paragraph is drawn, even if the call has one. The subject below
  // follows the same rule.
  const about = ask?.about ?? call?.about;
  const subject = ask?.subject ?? call?.subject;
  return (
    // It scrolls, so the keyboard must reach it.
    <div className="body" tabIndex={0}>
      <p className="dim">{whereFrom(item, origin)}</p>
      <div className="doc">
        <h1>{ask?.question ?? titleOf(item)}</h1>
        {about && <p>{about}</p>}
        {/* The options of a question stand in its answers. */}
        {item.body && !isQuestion(item) && <Markdown text={textOf(item)} />}
      </div>
      {subject && <ToolSubject text={subject} />}
      {item.kind === 'finding' && <FindingFacts item={item} />}
      {item.status !== 'pending' && <Line mark="done">{outcomeInWords(item)}</Line>}
      {children}
    </div>
  );
}

/**
 * Either sign is enough: a question id in the payload or the recovery source. OpenItem relies on
 * this too, to put the answers right below the text and not in the foot, so both must use the same
 * test.
 */
export const isQuestion = ({ payload, source }: ReviewItem): boolean =>
  typeof payload?.questionId === 'string' || source === ASK_USER_QUESTION_RECOVERY_SOURCE;

/**
 * Builds the dim line at the top from title, finder or asker, and time. An item without a run gets
 * the time alone.
 */
function whereFrom(item: ReviewItem, { title, asker }: AskOrigin): string {
  const waited = ago(parseTimestamp(item.created_at).getTime(), Date.now());
  // Only a pending item that blocks is said to wait, and not while its age still reads 'now',
  // since “waits since now” would make no sense.
  const isWaiting = item.blocking && item.status === 'pending' && waited !== 'now';
  const finder = item.kind === 'finding' ? `noticed by ${finderOf(item, asker)}` : asker;
  // An age that ends in min or h is a span, so “5 min” becomes “has waited 5 min”. Any other
  // wording is taken as a point in time and put after “waits since”.
  const waits = / (min|h)$/.test(waited) ? 'has waited' : 'waits since';
  const since = isWaiting ? `${waits} ${waited}` : waited;
  return item.run_id ? `${title}, ${finder}, ${since}` : since;
}

function FindingFacts({ item: { payload } }: { item: ReviewItem }) {
  const locations = locationsOf(payload);
  // The payload does not promise a text here, so the type is checked before it goes to Markdown;
  // an empty text gives no section.
  const fix = payload?.suggestedFix;
  return (
    <>
      {locations.length > 0 && (
        <section>
          <h2 className="h4">Where</h2>
          {locations.map((location) => (
            <code key={placeInWords(location)} className="place-in-code">
              {placeInWords(location)}
            </code>
          ))}
        </section>
      )}
      {typeof fix === 'string' && fix && (
        <section>
          <h2 className="h4">Suggested fix</h2>
          <div className="doc">
            <Markdown text={fix} />
          </div>
        </section>
      )}
    </>
  );
}
