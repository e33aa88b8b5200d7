/*
 * Starts a shell panel when the sheet is mounted and shows its terminal once that has worked, or
 * else the failure with a way to try again. The terminal is not mounted before `initialize` has
 * resolved, so nothing is written to a shell that has not started. Its ref serves the Clear
 * button, and its marked text goes to the foot.
 */
import type { Terminal } from '@xterm/xterm';
import { useEffect, useMemo, useRef, useState } from 'react';
import { hasCwdString, type ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { Button } from '../components/basics/Button';
import { Failure } from '../components/states/Failure';
import { reasonOf } from '../data/answers';
import { requests } from '../data/requests';
import { Sheet } from '../frame/Sheet';
import { HowToLeave } from './HowToLeave';
import { SelectedLines } from './SelectedLines';
import { TerminalScreen } from './TerminalScreen';
import { ToolHead } from './ToolHead';
import { shellOf } from './terminalSource';

/** The person's own shell in the session's folder. It starts when it is first shown. */
export function TerminalSheet({ session, panel }: { session: Session; panel: ToolPanel }) {
  const { id, title, state } = panel;
  // Neither ready nor failed means that the start is still awaited, and then the sheet is empty.
  const [start, setStart] = useState<{ isReady: boolean; failure?: unknown }>({ isReady: false });
  // Counts only to run the effect again: a new number is a new try.
  const [attempts, setAttempts] = useState(0);
  useEffect(() => {
    // An answer that comes after the sheet has gone, or after a newer try has begun, must not
    // change the state.
    let isGone = false;
    requests.panels.initialize(id).then(
      () => isGone || setStart({ isReady: true }),
      (failure) => isGone || setStart({ isReady: false, failure }),
    );
    return () => {
      isGone = true;
    };
  }, [id, attempts]);

  // The same object for as long as the panel is the same, or each render would build a new
  // terminal.
  const source = useMemo(() => shellOf(id), [id]);
  // Null until the terminal is there, and Clear does nothing until then.
  const terminal = useRef<Terminal>(null);
  const [selected, setSelected] = useState('');
  return (
    <Sheet
      head={
        <ToolHead title={title} about={hasCwdString(state.customState) ? state.customState.cwd : undefined}>
          <HowToLeave />
          <Button look="bare" isSmall onClick={() => terminal.current?.clear()}>
            Clear
          </Button>
        </ToolHead>
      }
      foot={<SelectedLines session={session} text={selected} />}
    >
      {start.isReady && (
        <TerminalScreen label={title} source={source} terminalRef={terminal} onSelect={setSelected} />
      )}
      {start.failure !== undefined && (
        <Failure
          title="The terminal did not start"
          details={reasonOf(start.failure)}
          onTryAgain={() => setAttempts(attempts + 1)}
        />
      )}
    </Sheet>
  );
}
