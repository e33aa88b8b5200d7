/*
 * Renders one line that tells how many sessions or runs wait and offers the answers of one of
 * them. The shared ask state is reduced to one ask for each holder, and the line calls the first
 * that the open sheet does not show already.
 */
import { performShortcut } from '../actions/keyboard';
import { AnswerKeys, Key } from '../components/basics/Key';
import { Mark } from '../components/basics/Mark';
import { classes } from '../components/classes';
import { AskAnswers } from './AskAnswers';
import { askInShort, firstOfEach, fitsIn, shortAnswers } from './frontAsk';
import { useAsks } from './useAsks';

/** The front ask in one line above the tabs, while the rail is hidden. */
export function AskCall() {
  const { waiting, front, onSheet } = useAsks();
  const asks = firstOfEach(waiting, front);
  // When the sheet shows the front ask, this is another holder's: the line then gets neither
  // 'live' nor answer keys, because keys go to the front ask alone. It is undefined when the sheet
  // shows them all, yet the count still stands.
  const called = asks.find(({ id }) => !onSheet.has(id));
  return (
    <section
      className={classes('call', called !== undefined && called === front && 'live')}
      aria-label="Needs you"
    >
      {asks.length > 0 && <span className="circled">{asks.length}</span>}
      {called && (
        <>
          <Mark kind="ask" />
          <span className="cut">
            <b>{called.title}</b> {askInShort(called, ': ')}
          </span>
          {called.subject && fitsIn('call', called.subject) && <code>{called.subject}</code>}
          <AskAnswers ask={called} surface="call" />
          {called === front && <AnswerKeys count={shortAnswers(called.answers).at(-1)?.number ?? 0} />}
        </>
      )}
      <span className="grow" />
      {asks.length > 1 && <Key of="mod+j">next</Key>}
      <button type="button" className="btn sm bare" onClick={() => performShortcut('toggleLeftRail')}>
        Sessions <Key of="toggleLeftRail" />
      </button>
    </section>
  );
}
