/*
 * Supplies the section for this computer and the machines reached over SSH, along with its buttons
 * in the head of the screen. `Machines` waits for status and list, then shows either a single line
 * for this computer or the full table. The dialogs for writing a machine and for a terminal follow
 * the shared values `writtenHost` and `openedTerminal`, so a button in the head or a row of the
 * table can open them without passing anything down.
 */
import { Plus, RefreshCw } from 'lucide-react';
import { useEffect } from 'react';
import { type HostView, LOCAL_HOST_ID } from '../../../../shared/types/hosts';
import { Button } from '../../components/basics/Button';
import { Placeholder } from '../../components/states/Placeholder';
import { mainProcess } from '../../data/mainProcess';
import { useValue } from '../../data/store';
import { attempt } from '../../overlays/toastMessages';
import { openSettings } from '../../settings/sought';
import type { MachinesSection } from '../sections';
import { HostDialog } from './HostDialog';
import { HostTable } from './HostTable';
import { HostTerminal } from './HostTerminal';
import { useHosts, useHostsStatus } from './hostsData';
import { openedTerminal, writtenHost } from './opened';
import './hosts.css';

/** This computer and the person's other machines. */
export const hosts: MachinesSection = { id: 'hosts', Section: Machines, Head: MachinesHead };

function Machines() {
  const status = useHostsStatus();
  const query = useHosts();
  if (!status.data || !query.data) return <Placeholder what="Your machines" query={query} />;
  // The way to the setting is offered only if `available` holds too; otherwise the line names this
  // computer and nothing more.
  if (!status.data.running) {
    return (
      <section aria-label="Machines">
        <p className="only-here">
          <b>This computer</b>
          {status.data.available && (
            <>
              <span className="dim">Your other machines are switched off.</span>
              <Button look="bare" isSmall onClick={() => openSettings('development', 'agents.enabled')}>
                Open the setting
              </Button>
            </>
          )}
        </p>
      </section>
    );
  }
  return <RunningMachines all={query.data} isCutOff={status.data.killed} />;
}

function RunningMachines({ all, isCutOff }: { all: readonly HostView[]; isCutOff: boolean }) {
  // Its terminal id is the key of the dialog, so connecting again mounts a fresh one that does not
  // remember that the last had ended.
  const terminal = useValue(openedTerminal);
  const written = useValue(writtenHost);
  // True only while this computer is in the list without any attempt at a check; other machines
  // are not checked from here.
  const isUnchecked = all.some(({ id, lastAttempt }) => id === LOCAL_HOST_ID && !lastAttempt);
  useEffect(() => {
    // Depending on the boolean keeps updates of the list from starting the check again while it
    // runs. A failure is dropped, since nobody asked for this check.
    if (isUnchecked) void mainProcess.hosts.runPreflight.mutate({ id: LOCAL_HOST_ID }).catch(() => {});
  }, [isUnchecked]);
  return (
    <section aria-label="Machines">
      <HostTable all={all} />
      {isCutOff && (
        <p className="dim">HALVORAN_DISABLE_REMOTE_HOSTS keeps Halvoran from connecting to other machines.</p>
      )}
      {!isCutOff && all.length === 1 && (
        <p className="dim">Add a machine that you reach over SSH, to see what it can do and to work on it.</p>
      )}
      {written && <HostDialog {...written} />}
      {terminal && <HostTerminal key={terminal.terminalId} {...terminal} />}
    </section>
  );
}

function MachinesHead() {
  const isRunning = useHostsStatus().data?.running;
  const all = useHosts().data ?? [];
  // Has to stay below both hooks, which must run in the same order on each render.
  if (!isRunning) return null;
  const checkAll = () =>
    void attempt(async () => {
      // Starts the checks of all machines together, this computer included. The first failure is
      // the one that `attempt` gets, but it does not stop the others.
      await Promise.all(all.map(({ id }) => mainProcess.hosts.runPreflight.mutate({ id })));
    });
  return (
    <>
      <Button look="bare" isSmall icon={RefreshCw} onClick={checkAll}>
        Check again
      </Button>
      <Button isSmall icon={Plus} onClick={() => writtenHost.set({})}>
        Add a machine
      </Button>
    </>
  );
}
