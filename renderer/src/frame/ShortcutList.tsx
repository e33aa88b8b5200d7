import type { Action } from '../actions/action';
import { actionsInReach } from '../actions/keyboard';
import { AnswerKeys, Key } from '../components/basics/Key';
import { useValue, Value } from '../data/store';
import { Dialog } from '../overlays/Dialog';

/** What had a key when the list was opened; it covers the page, whose actions then rest. */
const listed = new Value<readonly Action[] | undefined>(undefined);

export const openShortcutList = (): void => listed.set(actionsInReach().filter(({ keys }) => keys));

/** Every key that does something here, from the same records that the keys themselves use. */
export function ShortcutList() {
  const actions = useValue(listed);
  return (
    <Dialog label="All keys" isOpen={actions !== undefined} onClose={() => listed.set(undefined)}>
      <header className="dialog-head">
        <h2 className="title">All keys</h2>
      </header>
      <dl className="keys">
        <div>
          <dt>Answer who needs you, from anywhere</dt>
          <dd>
            <AnswerKeys count={9} />
          </dd>
        </div>
        {actions?.map(({ id, label, keys = '' }) => (
          <div key={id}>
            <dt>{label}</dt>
            <dd>
              <Key of={keys} />
            </dd>
          </div>
        ))}
      </dl>
    </Dialog>
  );
}
