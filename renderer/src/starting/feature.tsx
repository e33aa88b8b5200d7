/** Where new work begins: a sentence, an agent, Enter. */
import { PenLine, Zap } from 'lucide-react';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { readCurrentProject } from '../projects/projects';
import { isStarting, StartSession } from './StartSession';
import { startSession } from './startSession';
import { addToStart } from './startWith';
import { usualChoices } from './useStartChoices';

/**
 * The same dialog serves the action, the palette entry and the quick start that finds no project.
 */
const open = () => isStarting.set(true);

/** A session as the person usually starts them, that waits for its first message. */
async function startAtOnce(): Promise<void> {
  const project = await readCurrentProject();
  if (!project) return open(); // it says what is missing
  // Takes the settings from the query cache if they are there and fetches them otherwise, so this
  // works before a component has asked for them.
  const settings = await queryClient.ensureQueryData(queries.config.get.queryOptions());
  // The session is awaited while the argument is built, so a failed start rejects before the view
  // changes.
  goTo({
    view: 'session',
    item: await startSession({ ...usualChoices(settings), projectId: project.id }, ''),
  });
}

export const feature: Feature = {
  actions: [
    { id: 'start.open', label: 'Start something new', keys: 'newSession', icon: PenLine, run: open },
    {
      id: 'start.quick',
      label: 'Start a quick session',
      keys: 'addQuickSession',
      icon: Zap,
      run: () => void attempt(startAtOnce),
    },
  ],
  finds: [
    {
      heading: 'Start',
      stands: 'last',
      // Without words there is nothing to start with, so the palette gets no entry.
      find: (words) =>
        words
          ? [
              {
                id: 'start.words',
                icon: PenLine,
                title: `Start a session: “${words}”`,
                open: () => {
                  // The words are handed over before the dialog opens; they are added to the start
                  // and do not begin a session yet.
                  addToStart(words);
                  open();
                },
              },
            ]
          : [],
    },
  ],
  Background: StartSession,
};
