/*
 * Draws a row for each machine with a mark per check column, and under the table the first thing
 * to mend for each machine that has one. The checks come from `shownChecks`, which prefers the
 * live progress while a check is under way and the stored results otherwise. This computer is told
 * apart by LOCAL_HOST_ID and gets a fixed name and no actions. The actions call the main process
 * or set a shared value; they do not alter the rows themselves, which follow from `all` and the
 * live checks.
 */
import { type HostView, LOCAL_HOST_ID, type PreflightCheck } from '../../../../shared/types/hosts';
import type { Action } from '../../actions/action';
import { Ago } from '../../components/basics/Ago';
import { Button } from '../../components/basics/Button';
import { CopyLine } from '../../components/basics/CopyLine';
import { Mark } from '../../components/basics/Mark';
import { mainProcess } from '../../data/mainProcess';
import { ActionMenu } from '../../overlays/ActionMenu';
import { attempt, showToast } from '../../overlays/toastMessages';
import { useChecksUnderWay } from './hostsData';
import { openTerminal, writtenHost } from './opened';
import { COLUMNS, firstToMend, judge, shownChecks } from './shownChecks';

export function HostTable({ all }: { all: readonly HostView[] }) {
  const underWay = useChecksUnderWay();
  // Worked out once for each machine, so that its marks and the note under the table rest on the
  // same checks.
  const rows = all.map((host) => {
    const checks = shownChecks(host, underWay[host.id]);
    return { host, checks, toMend: firstToMend(checks) };
  });
  return (
    <>
      <table className="tbl hosts">
        <thead>
          <tr>
            <th>
              <span className="unseen">Machine</span>
            </th>
            {COLUMNS.map(({ name }) => (
              <th key={name} className="check">
                {name}
              </th>
            ))}
            <th>
              <span className="unseen">What you can do</span>
            </th>
          </tr>
        </thead>
        <tbody>
          {rows.map(({ host, checks }) => (
            <HostRow key={host.id} host={host} checks={checks} />
          ))}
        </tbody>
      </table>
      {rows.map(({ host, toMend }) => toMend && <ToMend key={host.id} name={nameOf(host)} check={toMend} />)}
    </>
  );
}

function HostRow({ host, checks }: { host: HostView; checks: readonly PreflightCheck[] }) {
  const isHere = host.id === LOCAL_HOST_ID;
  return (
    <tr>
      <td>
        <b>{nameOf(host)}</b>
        <br />
        <span className="dim">{isHere ? host.osVersion : <Standing host={host} />}</span>
      </td>
      {COLUMNS.map((column) => {
        // There is no verdict until each check of the column is in: "System" needs both `arch` and
        // `os-version`, so with only the first it still reads "being checked" during a run. The
        // fallback follows the host's own flag, not the live progress.
        const verdict = judge(column, checks);
        const { mark, words, detail } = verdict ?? {
          mark: host.preflightRunning ? ('check' as const) : ('idle' as const),
          words: host.preflightRunning ? 'being checked' : 'not known',
          detail: undefined,
        };
        // Much of it is a question about other machines only.
        const isMeant = !isHere || mark !== 'idle';
        return (
          <td key={column.name} className="check" title={detail}>
            {isMeant && <Mark kind={mark} isCalm={mark === 'fail'} label={`${column.name}: ${words}`} />}
          </td>
        );
      })}
      <td>
        {!isHere && (
          <div className="row-x">
            <Button isSmall onClick={() => openTerminal(host)}>
              Open a terminal
            </Button>
            <ActionMenu label={`More for ${host.label}`} actions={actionsOf(host)} />
          </div>
        )}
      </td>
    </tr>
  );
}

/**
 * Gives the address, unless it is already the name, and then the state. A running check hides the
 * time; otherwise an unreachable machine tells when it was last seen, and any other one when it
 * was last checked.
 */
function Standing({ host }: { host: HostView }) {
  const { label, sshTarget, lifecycleState, lastSeenAt, preflightAt, preflightRunning } = host;
  const isOff = lifecycleState === 'unreachable';
  // Either time can be missing, and the line then ends without one.
  const then = isOff ? lastSeenAt : preflightAt;
  return (
    <>
      {sshTarget !== label && `${sshTarget}. `}
      {preflightRunning ? 'Being checked' : isOff && 'Not reachable. '}
      {!preflightRunning && then && (
        <>
          {isOff ? 'Last seen: ' : 'Checked: '}
          <Ago then={Date.parse(then)} />
        </>
      )}
    </>
  );
}

/** The first thing that is missing, and what brings it. */
function ToMend({ name, check }: { name: string; check: PreflightCheck }) {
  const fix = check.fix ?? '';
  // A fix that begins with a lower-case letter is taken for a command to copy, anything else for a
  // sentence to read.
  const isCommand = /^[a-z]/.test(fix);
  // "git --version # shows what is there" splits into the command "git --version" and the note
  // "shows what is there". A "#" without a space before it stays part of the command, and without
  // a comment `note` is undefined.
  const [command = '', note] = isCommand ? fix.split(/\s+#\s*/) : [];
  return (
    <section className="to-mend">
      <Mark kind="block" label="To do" />
      <div className="grow">
        <b>
          {name}: {check.detail}
        </b>
        {isCommand && <CopyLine text={command} label="Copy the command" />}
        {!isCommand && fix && <p className="dim">{fix}</p>}
        {note && <p className="dim">{note}</p>}
      </div>
    </section>
  );
}

function actionsOf(host: HostView): Action[] {
  const { id, label, sshTarget } = host;
  const remove = () =>
    attempt(async () => {
      // Awaited first, so the toast that offers the undo appears only once the machine has really
      // been taken off.
      await mainProcess.hosts.archive.mutate({ id });
      // Undo adds the machine anew from the name and address held here. The old id is not passed
      // on, so nothing should count on it coming back.
      const addAgain = () => mainProcess.hosts.add.mutate({ label, sshTarget: sshTarget ?? '' });
      showToast({ text: `${label} is off the list.`, undo: () => void attempt(addAgain) });
    });
  return [
    {
      id: 'host.check',
      label: 'Check again',
      // Only a failure matters here; the results reach the table through the subscription and the
      // list of hosts.
      run: () => void attempt(() => mainProcess.hosts.runPreflight.mutate({ id })),
    },
    { id: 'host.change', label: 'Change name or address', run: () => writtenHost.set({ host }) },
    { id: 'host.remove', label: 'Take off the list', run: () => void remove() },
  ];
}

/**
 * The stored label of this computer is ignored, in the rows as well as in the notes.
 */
const nameOf = ({ id, label }: HostView) => (id === LOCAL_HOST_ID ? 'This computer' : label);
