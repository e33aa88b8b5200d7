/*
 * Shows an approved design beside its spec, read only. Two queries run one after the other: the
 * first finds the approved design and its idea from the id in the place, the second reads the body
 * of that idea and cuts the spec out of it. The page and the spec can therefore arrive, or be
 * absent, independently of each other.
 */
import { useQuery } from '@tanstack/react-query';
import { ArrowLeft } from 'lucide-react';
import { extractDesignSpecSection } from '../../../shared/utils/markdownSections';
import { Button } from '../components/basics/Button';
import { Markdown } from '../components/documents/Markdown';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { mainProcess, queries } from '../data/mainProcess';
import { goBack } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';

/** The design that was approved for an idea, also for those who look from one of its tasks. */
export function ApprovedStage({ place: { item: entityId = '' } }: { place: Place }) {
  // Undefined means not read yet or failed, which the placeholder explains from the query; null is
  // an answer, that nothing is approved. Keep the two apart, or a page still loading would claim
  // that there is no design.
  const query = useQuery(queries.design.approvedDesign.queryOptions({ entityId }));
  const shown = query.data;
  const ideaId = shown?.idea.id;
  const spec = useQuery({
    queryKey: ['designSpec', ideaId],
    // The fallback to an empty text matters, since a query function must not resolve to undefined:
    // an idea without a spec would otherwise count as a failed read. The one for the id only
    // satisfies the types, as the query is not enabled before the idea is known.
    queryFn: async () =>
      extractDesignSpecSection((await mainProcess.tasks.get.query({ taskId: ideaId ?? '' }))?.body) ?? '',
    enabled: ideaId !== undefined,
  });
  return (
    <Sheet
      head={
        <SheetHead
          title={shown?.idea.title ?? 'Design'}
          facts={<span className="dim">{shown ? `${shown.idea.ref ?? ''} as it was approved` : ''}</span>}
        >
          <Button look="bare" isSmall icon={ArrowLeft} onClick={goBack}>
            Back
          </Button>
        </SheetHead>
      }
    >
      {shown === undefined ? (
        <Placeholder what="The design" query={query} />
      ) : shown === null ? (
        <Quiet title="No design is approved yet" about="“Design it” on the card of the idea begins one." />
      ) : (
        <div className="split design">
          <div className="bench">
            {shown.html === null ? (
              <Quiet title="The page is gone" about="Its file was deleted. The spec is still here." />
            ) : (
              <div className="device paper">
                <iframe className="prototype" title="Approved design" sandbox="" srcDoc={shown.html} />
              </div>
            )}
          </div>
          <aside className="side comments" aria-label="Design spec" tabIndex={0}>
            <Markdown text={spec.data ?? ''} />
          </aside>
        </div>
      )}
    </Sheet>
  );
}
