/**
 * Design Mode: the person and an agent shape the design of an idea, on a page that one can try.
 *
 * Start with DesignSheet.tsx, the prototype of a design session with what the person says about it.
 *   LivePrototype.tsx  the page at work; documents of other sessions show theirs with it, too
 *   FrozenPage.tsx     the same page held still, to point at its elements
 *   DesignAsks.tsx     asks whether this is the design
 *   startDesign.ts     opens a design session for an idea
 *   ApprovedStage.tsx  what was approved in the end
 */
import type { Feature } from '../features';
import { later } from '../frame/later';
import { useSessions } from '../sessions/sessionStore';
import { DesignAsks } from './DesignAsks';
import { useDesignTabs } from './designTabs';
import { APPROVED_VIEW } from './place';
import './design.css';

export const feature: Feature = {
  views: [{ id: APPROVED_VIEW, Stage: later(() => import('./ApprovedStage'), 'ApprovedStage') }],
  useSessionTabs: useDesignTabs,
  Background: () =>
    useSessions()
      ?.filter(({ designIdeaId, archived }) => designIdeaId !== null && !archived)
      .map((session) => <DesignAsks key={session.id} session={session} />),
};
