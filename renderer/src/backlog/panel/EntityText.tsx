/*
 * Shows an item's title, summary and body for reading, the body as Markdown. A missing or empty
 * summary or body leaves no element behind.
 */
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { Markdown } from '../../components/documents/Markdown';

export function EntityText({ item: { title, summary, body } }: { item: BacklogTaskItem }) {
  return (
    <>
      <h2 className="title">{title}</h2>
      {summary && <p className="mid">{summary}</p>}
      {body && (
        <div className="doc">
          <Markdown text={body} />
        </div>
      )}
    </>
  );
}
