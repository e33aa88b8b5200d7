/**
 * The page. It shows what the main process knows, and computes nothing that it already knows.
 *
 *   frame/       the columns, where the person is, which screens stay mounted; start with Application.tsx
 *   asks/        who needs the person, and the keys that answer
 *   actions/     what can be done, and which key does it
 *   overlays/    dialogs, menus, toasts, the palette
 *   data/        calls, queries, live news, stores by id, drafts
 *   components/  what the screens are made of; the development server shows all of it at /gallery
 *   styles/      the classes of the components; every colour and size comes from tokens.css. The style sheet beside
 *                a screen overrules them, however short its selectors
 *
 * Screens of several subjects show
 *
 *   chat/        a conversation with an agent; start with Chat.tsx
 *   terminals/   shells, agents' own terminals and the output of scripts; start with TerminalScreen.tsx
 *   agentTools/  whether an agent's tool is installed and signed in, and the way there; start with useToolState.ts
 *
 * Every other folder is one subject of the application, and its feature file introduces it. To add
 *
 * - a subject: a folder with a `feature.ts` that exports `feature` (see features.ts). No list names it.
 * - a view: an entry in its `views`, whose Stage draws a `Sheet`. `goTo({ view, item, tab })` opens it. The code of
 *   what a start does not show comes `later`.
 * - tabs in a session: its `useSessionTabs`. A view with tabs of its own draws them with `TabbedSheets`, too.
 * - an action: a record in its `actions`, or in `useActions` of the screen where it applies. `ActionButton` and
 *   `ActionMenu` take the same record; the palette and the list of keys have it already.
 * - data: `useLiveQuery(queries.tasks.list.queryOptions(…), fromSubscription(mainProcess.tasks.onTaskChanged, …))`,
 *   and `Placeholder` until it is there. What streams goes into `Records`, by id.
 * - an ask: `useAskSource` in its `Background`; `AskCard` or `AskFoot` show it in full on a sheet.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { putKeysFirst } from './data/keysFirst';
import { connectLogs } from './data/logs';
import { allFeatures } from './features';
import { Application } from './frame/Application';
import { createAskDesk } from './frame/createAskDesk';
import { countViews } from './frame/journey';
import { loadTheRest } from './frame/later';

/** By then it stands, on slow computers too. */
const FIRST_SCREEN_MS = 2000;

connectLogs();
putKeysFirst();
countViews();
const asks = createAskDesk();

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <Application features={allFeatures} asks={asks} />
  </StrictMode>,
);
setTimeout(() => requestIdleCallback(loadTheRest), FIRST_SCREEN_MS);
