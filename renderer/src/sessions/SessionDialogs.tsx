/*
 * Holds the dialogs of a session: its name, what it may use, and undoing uncommitted work. One
 * shared value, openDialog, names the kind and the session, so at most one of them is open, and
 * clearing it closes whichever it is. The bodies call the main process or the session changes
 * themselves; the new state comes back through the session store.
 */
import { useQuery } from '@tanstack/react-query';
import type { Session } from '../../../shared/types/session';
import { Confirmation } from '../components/asks/Confirmation';
import { Choice } from '../components/basics/Choice';
import { mainProcess, queries } from '../data/mainProcess';
import { useValue } from '../data/store';
import { Dialog } from '../overlays/Dialog';
import { RenameForm } from '../overlays/RenameForm';
import { attempt } from '../overlays/toastMessages';
import { PERMISSION_CHOICES, usePermissionMode } from './agentChoices';
import { openDialog } from './sessionActions';
import { renameSession, setPermissionMode } from './sessionChanges';
import { useSession } from './sessionStore';

const close = () => openDialog.set(undefined);

export function SessionDialogs() {
  const open = useValue(openDialog);
  // Looked up by id on each drawing, so an open dialog follows the session. With nothing open, or
  // the session gone, the bodies stay empty.
  const session = useSession(open?.sessionId);
  return (
    <>
      <Dialog label="Rename the session" className="narrow" isOpen={open?.kind === 'rename'} onClose={close}>
        {session && (
          <RenameForm name={session.name} onRename={(name) => renameSession(session, name)} onClose={close} />
        )}
      </Dialog>
      <Dialog label="What the session may use" isOpen={open?.kind === 'tools'} onClose={close}>
        {session && <Tools session={session} />}
      </Dialog>
      <Dialog
        label="Undo what is not committed"
        className="narrow"
        isOpen={open?.kind === 'restore'}
        onClose={close}
      >
        {session && <Restore session={session} />}
      </Dialog>
    </>
  );
}

/** Agents read all of it when their next turn begins. */
function Tools({ session }: { session: Session }) {
  // The two lists are opposites: servers are kept by what is disabled, plugins by what is enabled.
  // A server that is new to the list is therefore on, while a new plugin is off once the session
  // has a list of its own.
  const { id: sessionId, disabledMcpServers = [], enabledPlugins } = session;
  const servers = useQuery(queries.mcps.list.queryOptions()).data ?? [];
  const plugins = useQuery(queries.plugins.list.queryOptions()).data ?? [];
  const permission = usePermissionMode(session);
  // The same name may be listed more than once. It is the React key and also what gets disabled,
  // so it appears here once.
  const serverNames = [...new Set(servers.map(({ name }) => name))];
  // Without a list of its own the session starts from the plugins that are enabled in general. The
  // first change saves that whole list along with the change. An empty list is a choice too, and
  // does not fall back.
  const pluginIds = enabledPlugins ?? plugins.filter(({ enabled }) => enabled).map(({ id }) => id);

  // The whole list is sent and not just the change, so it has to start from what the session holds
  // now.
  const setServers = (disabled: string[]) =>
    attempt(() => mainProcess.sessions.updateSessionMcps.mutate({ sessionId, disabledMcpServers: disabled }));
  const setPlugins = (enabled: string[]) =>
    attempt(() => mainProcess.sessions.updateSessionPlugins.mutate({ sessionId, enabledPlugins: enabled }));
  return (
    <div className="dialog-body">
      <fieldset>
        <legend className="h4">Permission</legend>
        {PERMISSION_CHOICES.map(({ id, label, about }) => (
          <Choice
            key={id}
            kind="radio"
            name="permission"
            isPicked={id === permission}
            onChange={() => void setPermissionMode(sessionId, id)}
          >
            <b>{label}</b> <span className="dim">{about}</span>
          </Choice>
        ))}
      </fieldset>
      {serverNames.length > 0 && (
        <fieldset>
          <legend className="h4">Tool servers</legend>
          {serverNames.map((name) => (
            <Choice
              key={name}
              isPicked={!disabledMcpServers.includes(name)}
              onChange={(isPicked) => void setServers(without(disabledMcpServers, name, isPicked))}
            >
              {name}
            </Choice>
          ))}
        </fieldset>
      )}
      {plugins.length > 0 && (
        <fieldset>
          <legend className="h4">Plugins</legend>
          {plugins.map(({ id }) => (
            <Choice
              key={id}
              isPicked={pluginIds.includes(id)}
              onChange={(isPicked) => void setPlugins(without(pluginIds, id, !isPicked))}
            >
              {id}
            </Choice>
          ))}
        </fieldset>
      )}
      <p className="dim">It counts from the next turn on.</p>
    </div>
  );
}

/**
 * Makes a new list and leaves the given one alone. With "a" disabled, picking server "a" passes
 * true and gives an empty list; unpicking "b" passes false and gives "a", "b". Plugins pass the
 * opposite flag, because there the list names what is on.
 */
const without = (names: readonly string[], name: string, isWithout: boolean): string[] =>
  isWithout ? names.filter((kept) => kept !== name) : [...names, name];

function Restore({ session }: { session: Session }) {
  const restore = () => {
    // The dialog closes before the work begins, so the question cannot be confirmed a second time
    // while files are being restored.
    close();
    void attempt(() => mainProcess.workspaceFiles.gitRestore.mutate({ sessionId: session.id }));
  };
  return (
    <div className="dialog-body">
      <Confirmation
        question="Undo everything that is not committed?"
        confirm="Undo the changes"
        keep="Keep them"
        onConfirm={restore}
        onKeep={close}
      >
        Changed files go back to the last commit of {session.worktreeName}, and new files are deleted. This
        cannot be taken back.
      </Confirmation>
    </div>
  );
}
