/*
 * Gives a session that has a design idea two tabs, one for its prototype and one for its spec, and
 * gives other sessions none. The prototype sheet comes from a module of its own through a dynamic
 * import. The spec sheet is drawn here from the live draft, with its state in the head and its
 * Markdown below.
 */
import type { Session } from '../../../shared/types/session';
import { Markdown } from '../components/documents/Markdown';
import { Quiet } from '../components/states/Quiet';
import { later } from '../frame/later';
import { Sheet } from '../frame/Sheet';
import type { SheetTab } from '../frame/TabbedSheets';
import { SessionHead } from '../sessions/SessionHead';
import { useDesignDraft } from './designData';
import { PROTOTYPE_TAB } from './place';

const SPEC_TAB = 'design:spec';

const DesignSheet = later(() => import('./DesignSheet'), 'DesignSheet');

/** Of a design session alone. */
export function useDesignTabs(session: Session): readonly SheetTab[] {
  // Leaving early is fine for React, as no hook is called here; the draft is read inside
  // SpecSheet.
  if (session.designIdeaId === null) return [];
  return [
    { id: PROTOTYPE_TAB, name: 'Prototype', sheet: <DesignSheet session={session} /> },
    { id: SPEC_TAB, name: 'Design spec', sheet: <SpecSheet session={session} /> },
  ];
}

function SpecSheet({ session }: { session: Session }) {
  // Also undefined while it loads, which shows the same notice as having no spec.
  const { data: draft } = useDesignDraft(session);
  return (
    <Sheet
      head={
        <SessionHead session={session}>{draft && <span className="dim">{stateOf(draft)}</span>}</SessionHead>
      }
    >
      {draft ? (
        <div className="paperwork" tabIndex={0}>
          <article className="doc">
            <h2 className="doc-title">Design spec</h2>
            <Markdown text={draft.markdown} />
          </article>
        </div>
      ) : (
        <Quiet title="The spec is still to come" about="The agent writes it along with the page." />
      )}
    </Sheet>
  );
}

function stateOf({ fresh, approved }: { fresh: boolean; approved: boolean }): string {
  // Approval comes before freshness: approved but not fresh still reads "Approved".
  if (approved) return 'Approved';
  return fresh ? 'Up to date' : 'The page has changed since';
}
