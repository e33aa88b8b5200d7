/*
 * Shows a terminal on another machine in a dialog and ties it to the main process. `terminalOn`
 * wraps the calls for backlog, input and size into the source that `TerminalScreen` works with,
 * while `useHasEnded` watches for the exit. Closing clears the shared `openedTerminal` and ends
 * the terminal; connecting again does the same and then opens another one on the same host.
 */
import { useEffect, useMemo, useState } from 'react';
import { Button } from '../../components/basics/Button';
import { fromSubscription, mainProcess } from '../../data/mainProcess';
import { Dialog } from '../../overlays/Dialog';
import { TerminalScreen } from '../../terminals/TerminalScreen';
import type { TerminalSource } from '../../terminals/terminalSource';
import { type OpenedTerminal, openedTerminal, openTerminal } from './opened';

/** A terminal on another machine. It ends with the dialog. */
export function HostTerminal({ terminalId, host }: OpenedTerminal) {
  // One source per id, so that a render, such as the one when the connection ends, does not hand
  // the screen a new object.
  const source = useMemo(() => terminalOn(terminalId), [terminalId]);
  const hasEnded = useHasEnded(terminalId);
  const close = () => {
    // The dialog goes at once, without waiting for the main process to end the terminal.
    openedTerminal.set(undefined);
    void mainProcess.hosts.terminalClose.mutate({ terminalId });
  };
  const reopen = () => {
    close();
    void openTerminal(host);
  };
  return (
    <Dialog label={`Terminal on ${host.label}`} className="host-terminal" isOpen staysOpen onClose={close}>
      <header className="dialog-head">
        <h2 className="title">{host.label}</h2>
        <span className="dim grow">{host.sshTarget !== host.label && host.sshTarget}</span>
        {hasEnded && (
          <>
            <span className="dim">The connection has ended.</span>
            <Button isSmall onClick={reopen}>
              Connect again
            </Button>
          </>
        )}
        <Button isSmall onClick={close}>
          Close
        </Button>
      </header>
      <TerminalScreen label={`Terminal on ${host.label}`} source={source} />
    </Dialog>
  );
}

function useHasEnded(terminalId: string): boolean {
  const [hasEnded, setEnded] = useState(false);
  useEffect(() => {
    // It may have ended before anybody listened.
    const look = () =>
      void mainProcess.hosts.terminalBacklog
        .query({ terminalId })
        .then(({ exited }) => setEnded(exited))
        .catch(() => {});
    // The backlog is asked only after the subscription has started; the other way round, an exit
    // between the two would be missed. The events cover all terminals, hence the comparison of
    // ids.
    return fromSubscription(
      mainProcess.hosts.onTerminalExit,
      undefined,
    )({ onStarted: look, onEvent: (event) => event.terminalId === terminalId && setEnded(true) });
  }, [terminalId]);
  return hasEnded;
}

/** A longer paste goes in pieces. */
const MAX_INPUT_LENGTH = 65_536;

const terminalOn = (terminalId: string): TerminalSource => ({
  channel: `halvoran:shell:${terminalId}`,
  readBacklog: async () => (await mainProcess.hosts.terminalBacklog.query({ terminalId })).backlog,
  write: async (data) => {
    // 100,000 characters go as 65,536 and then 34,464; empty input sends nothing.
    for (let start = 0; start < data.length; start += MAX_INPUT_LENGTH) {
      const text = data.slice(start, start + MAX_INPUT_LENGTH);
      // Awaiting each piece keeps them in order, and a failed one stops the rest.
      await mainProcess.hosts.terminalInput.mutate({ terminalId, text });
    }
  },
  resize: async (cols, rows) => {
    await mainProcess.hosts.terminalResize.mutate({ terminalId, cols, rows });
  },
});
