/** Where new work begins: a sentence, an agent, Enter. */
import { PenLine } from 'lucide-react';
import { draftOf } from '../data/useDraft';
import type { Feature } from '../features';
import { START_DRAFT } from '../frame/startDraft';
import { isStarting, StartSession } from './StartSession';

const open = () => isStarting.set(true);

export const feature: Feature = {
  actions: [{ id: 'start.open', label: 'Start something new', keys: 'newSession', icon: PenLine, run: open }],
  finds: [
    {
      heading: 'Start',
      find: (words) =>
        words
          ? [
              {
                id: 'start.words',
                icon: PenLine,
                title: `Start a session: “${words}”`,
                open: () => {
                  draftOf(START_DRAFT).set(words);
                  open();
                },
              },
            ]
          : [],
    },
  ],
  Background: StartSession,
};
