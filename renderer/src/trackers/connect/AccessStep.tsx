/*
 * Takes the person's way into a tracker: a key, another folder, or a connection whose key is used
 * again. The entry is held by the caller, and a change hands up a whole new one. missingIn tells
 * what still has to be typed, and credentialsOf then turns the entry into what the main process is
 * asked with. Both of them and the step itself split on whether the provider needs a secret.
 */
import {
  type ConnectionSummary,
  providerNeedsSecret,
  type TrackerCredentials,
  type TrackerProvider,
} from '../../../../shared/types/trackerSync';
import { Button } from '../../components/basics/Button';
import { Field } from '../../components/basics/Field';
import { mainProcess } from '../../data/mainProcess';
import { attempt } from '../../overlays/toastMessages';

/** As the person typed it. */
export interface AccessEntry {
  apiKey: string;
  baseUrl: string;
  workspaceSlug: string;
  /** A folder other than the project's own. */
  folder?: { token: string; path: string };
}

export const NO_ENTRY: AccessEntry = { apiKey: '', baseUrl: '', workspaceSlug: '' };

export function credentialsOf(
  provider: TrackerProvider,
  { apiKey, baseUrl, workspaceSlug, folder }: AccessEntry,
  projectId: number,
): TrackerCredentials {
  // Without a secret the project's id goes along, and a token only if another folder was picked.
  // The folder's path is for showing and is not sent.
  if (!providerNeedsSecret(provider))
    return { provider, projectId, ...(folder && { workspaceDirToken: folder.token }) } as TrackerCredentials;
  // For 'plane' with the key ' abc ', the workspace 'team' and a blank address this gives apiKey
  // 'abc' and workspaceSlug 'team', with no baseUrl at all. For other providers the workspace and
  // the address are left out.
  return {
    ...{ provider, apiKey: apiKey.trim() },
    ...(provider === 'plane' && {
      workspaceSlug: workspaceSlug.trim(),
      ...(baseUrl.trim() && { baseUrl: baseUrl.trim() }),
    }),
  } as TrackerCredentials;
}

/** Why the tracker cannot be asked yet. */
export function missingIn(provider: TrackerProvider, entry: AccessEntry): string | undefined {
  if (!providerNeedsSecret(provider)) return undefined;
  // Trimmed just as credentialsOf does it, so a field of blanks counts as empty in both.
  const [apiKey, baseUrl, slug] = [entry.apiKey, entry.baseUrl, entry.workspaceSlug].map((text) =>
    text.trim(),
  );
  // Checked in the order in which the fields stand, and the first thing that is missing is the one
  // told.
  if (provider === 'plane' && !slug) return 'Enter the workspace first.';
  if (baseUrl && !/^https?:\/\/./i.test(baseUrl)) return 'Begin the address with https:// or http://.';
  return apiKey ? undefined : 'Enter a key first.';
}

/** Where the person makes such a key. */
const WHERE: Partial<Record<TrackerProvider, string>> = {
  linear: 'Linear makes one under Settings, Security & access, Personal API keys.',
  plane: 'Plane makes one under Profile settings, Personal access tokens.',
  dart: 'Dart makes one under Settings, Account, Authentication token.',
};

interface AccessStepProps {
  provider: TrackerProvider;
  entry: AccessEntry;
  /** Connections whose key can be used again. */
  known: readonly ConnectionSummary[];
  onChange: (entry: AccessEntry) => void;
  onReuse: (connection: ConnectionSummary) => void;
  /** Makes a workspace in the folder, once none was found there. */
  onMake: (() => void) | undefined;
}

export function AccessStep({ provider, entry, known, onChange, onReuse, onMake }: AccessStepProps) {
  // Called as a function and not used as a component: a component made anew on each render would
  // be mounted again and lose the focus while typing.
  const text = (field: 'apiKey' | 'baseUrl' | 'workspaceSlug', label: string, placeholder?: string) => (
    <Field
      label={label}
      placeholder={placeholder ?? label}
      type={field === 'apiKey' ? 'password' : 'text'}
      autoFocus={field === 'apiKey'}
      autoComplete="off"
      spellCheck={false}
      value={entry[field]}
      onChange={({ currentTarget }) => onChange({ ...entry, [field]: currentTarget.value })}
    />
  );
  const pick = () =>
    attempt(async () => {
      const folder = await mainProcess.tracker.wizardPickWorkspace.mutate({ provider });
      // An empty answer leaves the entry as it was.
      if (folder) onChange({ ...entry, folder });
    });
  return (
    <div className="access">
      {known.map((connection) => (
        <Button key={connection.id} isSmall onClick={() => onReuse(connection)}>
          Go on as {connection.actorLabel} in {connection.workspaceName}
        </Button>
      ))}
      {provider === 'plane' && text('workspaceSlug', 'Workspace', 'Workspace, as it stands in its address')}
      {provider === 'plane' && text('baseUrl', 'Address', 'Address, if it is your own server')}
      {providerNeedsSecret(provider) ? (
        <>
          {text('apiKey', 'Key')}
          <p className="dim">{WHERE[provider]} It stays in this computer’s keychain.</p>
        </>
      ) : (
        <div className="row-x">
          <span className="grow cut">{entry.folder?.path ?? 'The project’s own folder'}</span>
          <Button isSmall onClick={() => pick()}>
            Another folder
          </Button>
          {onMake && (
            <Button isSmall onClick={onMake}>
              Make a workspace there
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
