/**
 * The page. It shows what the main process knows, and computes nothing that it already knows.
 *
 *   frame/       the three columns, where the person is, what stays mounted; start with Application.tsx
 *   asks/        who needs the person, and the keys that answer
 *   actions/     what can be done, and which key does it
 *   overlays/    dialogs, menus, toasts, the palette
 *   data/        queries, live news, stores by id, drafts
 *   components/  what the screens are made of; /gallery on the development server shows all of it
 *   styles/      the classes of the components; every colour and size comes from tokens.css
 *
 * Every other folder is one subject of the application. To add
 *
 * - a subject: a folder with a `feature.ts` that exports `feature` (see features.ts). Nothing else is to be edited.
 * - a view: an entry in its `views`; `goTo({ view, item, tab })` opens it, and its Stage draws a `Sheet`.
 * - an action: a record in its `actions`, or in `useActions` of the screen where it applies. The same record
 *   goes to buttons (`ActionButton`) and menus (`ActionMenu`), and the palette and the list of keys have it already.
 * - a store: a `Records` for what streams, by id, or `useLiveQuery` for what is read and then followed.
 * - an ask: `useAskSource` in its `Background`.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { allFeatures } from './features';
import { Application } from './frame/Application';
import { createAskDesk } from './frame/createAskDesk';
import './styles/index.css';

const asks = createAskDesk();

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <Application features={allFeatures} asks={asks} />
  </StrictMode>,
);
