import type { ReactNode } from 'react';
import type { Action } from '../actions/action';
import { actionsInReach } from '../actions/keyboard';
import { AnswerKeys, Key } from '../components/basics/Key';
import { useValue, Value } from '../data/store';
import { Dialog } from '../overlays/Dialog';

/** What had a key when the list was opened; it covers the page, whose actions then rest. */
const listed = new Value<readonly Action[] | undefined>(undefined);

export const openShortcutList = (): void =>
  listed.set(actionsInReach().filter(({ keys }) => keys && !SESSION_KEYS.test(keys)));

/** One line is enough for them. */
const SESSION_KEYS = /^mod\+[1-9]$/;

/** What the field for messages does with its keys. */
const WRITING: readonly [what: string, keys: string][] = [
  ['Send, or queue while the agent works', 'enter'],
  ['Interrupt the agent and send', 'mod+shift+enter'],
  ['Begin a new line', 'shift+enter'],
  ['Change the last queued message', 'arrowup'],
];

/** Every key that does something here, from the same records that the keys themselves use. */
export function ShortcutList() {
  const actions = useValue(listed);
  return (
    <Dialog label="All keys" isOpen={actions !== undefined} onClose={() => listed.set(undefined)}>
      <header className="dialog-head">
        <h2 className="title">All keys</h2>
      </header>
      <div className="all-keys">
        <dl className="keys">
          <Line what="Answer who needs you, from anywhere">
            <AnswerKeys count={9} />
          </Line>
          <Line what="Go to one of the first sessions">
            <Key of="mod+1" to="9" />
          </Line>
          {actions?.map(({ id, label, keys = '' }) => (
            <Line key={id} what={label}>
              <Key of={keys} />
            </Line>
          ))}
        </dl>
        <h3 className="h4">While you write to an agent</h3>
        <dl className="keys">
          {WRITING.map(([what, keys]) => (
            <Line key={keys} what={what}>
              <Key of={keys} />
            </Line>
          ))}
        </dl>
      </div>
    </Dialog>
  );
}

function Line({ what, children }: { what: string; children: ReactNode }) {
  return (
    <div>
      <dt>{what}</dt>
      <dd>{children}</dd>
    </div>
  );
}
