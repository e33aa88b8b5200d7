/**
 * A project's ideas, epics and tasks on their way from the first line to done.
 *
 * Start with BacklogStage.tsx. What stands where is decided in board.ts, walk.ts and ordering.ts; deeds.ts writes.
 *   panel/  all there is to the open card, and how it is edited while others edit it too
 *   idea/   what ideas have and tasks do not: a session of their own, parts that grow, files
 */
import { Lightbulb, SquareCheck } from 'lucide-react';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { later } from '../frame/later';
import { matching } from '../overlays/palette/findings';
import { textOf } from './board';
import { knownItems } from './boardData';
import { placeOfEntity } from './place';

export const feature: Feature = {
  views: [
    {
      id: 'backlog',
      Stage: later(() => import('./BacklogStage'), 'BacklogStage'),
      door: { name: 'Backlog', order: 2, keys: 'toggleBacklog' },
    },
  ],
  finds: [
    {
      heading: 'Backlog',
      sign: '#',
      find: async (words) =>
        matching(await knownItems(), words, textOf).map(({ id, type, ref, title }) => ({
          id,
          icon: type === 'idea' ? Lightbulb : SquareCheck,
          title,
          about: ref,
          open: () => goTo(placeOfEntity(id)),
        })),
    },
  ],
};
