/*
 * Lays out the gallery page: a header with links to the scenes and a theme switch, then one
 * section of specimens after another. All of it sits inside `SampleDesk`, so that the asks among
 * the specimens share one desk, and the toasts are drawn within it too.
 */
import { Segments } from '../components/basics/Segments';
import { useValue } from '../data/store';
import { chooseTheme, THEMES, theme } from '../frame/theme';
import { Toasts } from '../overlays/Toasts';
import { SampleDesk } from './SampleDesk';
import { AskSpecimens } from './sections/AskSpecimens';
import { BasicSpecimens } from './sections/BasicSpecimens';
import { BoardSpecimens } from './sections/BoardSpecimens';
import { ChatSpecimens } from './sections/ChatSpecimens';
import { DiffSpecimens } from './sections/DiffSpecimens';
import { DocumentSpecimens } from './sections/DocumentSpecimens';
import { OverlaySpecimens } from './sections/OverlaySpecimens';
import { RailSpecimens } from './sections/RailSpecimens';
import { StateSpecimens } from './sections/StateSpecimens';

/**
 * Each key serves as React key, accessible name and heading at once, so it must be unique. The
 * page shows the sections in the order written here.
 */
const SECTIONS = {
  Basics: BasicSpecimens,
  Rail: RailSpecimens,
  Asks: AskSpecimens,
  Chat: ChatSpecimens,
  'Diff and landing': DiffSpecimens,
  'Board and lanes': BoardSpecimens,
  Documents: DocumentSpecimens,
  'Empty, loading, failed, offline': StateSpecimens,
  'Dialogs, menus, toasts': OverlaySpecimens,
} as const;

/**
 * Each name becomes a hash link. main.tsx reloads on a hash change and then renders the sample
 * application with that name in place of this page.
 */
const SCENES = ['session', 'diff', 'backlog', 'run', 'nothing'];

/**
 * `chooseTheme` sets the theme value that `useValue` reads here, which is how the switch comes to
 * show the new choice.
 */
export function Gallery() {
  return (
    <SampleDesk>
      <main className="gallery">
        <header className="row-x">
          <h1 className="title grow">Components</h1>
          {SCENES.map((scene) => (
            <a key={scene} href={`#${scene}`}>
              {scene}
            </a>
          ))}
          <Segments
            label="Theme"
            options={THEMES.map((id) => ({ id, label: id }))}
            value={useValue(theme)}
            onChange={chooseTheme}
          />
        </header>
        {Object.entries(SECTIONS).map(([name, Specimens]) => (
          <section key={name} aria-label={name}>
            <h2 className="title">{name}</h2>
            <div className="specimens">
              <Specimens />
            </div>
          </section>
        ))}
      </main>
      <Toasts />
    </SampleDesk>
  );
}
