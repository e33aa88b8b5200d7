/*
 * Shows how this computer stands to its account and lets the person sign in, sign out or unlock.
 * The display state from useAccount picks the view: signed in, signing in, or a text from ABOUT
 * with the step that fits it. The buttons call the main process, and what changes comes back
 * through the account status, not through state kept here. The sign-in form needs outside agents
 * to be enabled; until then their switch takes its place.
 */
import { type FormEvent, useState } from 'react';
import type { CloudDisplayState, CloudStatus } from '../../../../shared/types/cloudAccount';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Field } from '../../components/basics/Field';
import { timeOfDay } from '../../components/time';
import { useNow } from '../../components/useNow';
import { counted } from '../../components/words';
import { mainProcess } from '../../data/mainProcess';
import { useSettings } from '../../data/useSettings';
import { attempt, showToast } from '../../overlays/toastMessages';
import { outsideAgentsSwitch } from '../groups/development';
import { useAccount } from './cloudData';
import { SIGN_IN_FAILURES } from './inWords';

/**
 * The variant of the status with available true, which is what useAccount hands out.
 */
type Known = Extract<CloudStatus, { available: true }>;

const unlock = () => attempt(() => mainProcess.cloud.unlock.mutate({ explicitRetry: true }));

/**
 * The two states left out have views of their own, and SignIn returns before it looks here. A new
 * display state needs a text, or the Record does not compile.
 */
const ABOUT: Record<Exclude<CloudDisplayState, 'signing_in' | 'signed_in'>, string> = {
  signed_out: 'Sign in to have the same ideas, epics and tasks on all your computers. Code stays in git.',
  revoked: 'This computer was signed out from elsewhere. All that is here stays, and waits to be synced.',
  undecryptable: 'The sign-in that was kept here can no longer be read. Sign in once more.',
  locked: 'The sign-in is kept in this computer’s keychain, which is locked.',
  secrets_unavailable: 'This computer’s keychain did not answer, so nobody can sign in.',
  needs_update: 'The cloud needs a newer version of Halvoran. All that is here stays, and waits.',
};

interface SignInProps {
  /** What the person wants it for, where that is known. */
  purpose?: string | null;
}

/** Who is signed in here, or how to. */
export function SignIn({ purpose }: SignInProps) {
  const account = useAccount();
  // Settings that are not there yet count as off, so the switch is shown and not the form.
  const hasAgents = useSettings()?.agents?.enabled === true;
  if (!account) return null;
  const { display } = account;
  if (display === 'signed_in') return <SignedIn account={account} />;
  if (display === 'signing_in') return <SigningIn account={account} />;
  // Both states are about the keychain, so unlock is offered under either label and the form is
  // held back.
  const isLocked = display === 'locked' || display === 'secrets_unavailable';
  // A purpose replaces the text for signed_out alone. In the other states the reason why the
  // sign-in does not hold stays visible.
  return (
    <div className="cloud-account">
      <p className="mid">{(display === 'signed_out' && purpose) || ABOUT[display]}</p>
      {isLocked && (
        <Button isSmall onClick={() => unlock()}>
          {display === 'locked' ? 'Unlock' : 'Try again'}
        </Button>
      )}
      {display === 'needs_update' && (
        <Button
          isSmall
          onClick={() => attempt(() => mainProcess.cloud.refreshAccount.mutate({ force: true }))}
        >
          Ask again
        </Button>
      )}
      {!isLocked &&
        display !== 'needs_update' &&
        (hasAgents ? (
          <SignInForm account={account} />
        ) : (
          <>
            <p className="dim">It works once this is on:</p>
            <outsideAgentsSwitch.Entry />
          </>
        ))}
    </div>
  );
}

/**
 * The name starts as that of the account, if one is still known, and else as the default. useState
 * takes it on the first render alone, so a later status does not overwrite what is being typed.
 */
function SignInForm({ account: { account, defaultDeviceName, lastSignInFailure } }: { account: Known }) {
  const [name, setName] = useState(account?.deviceName ?? defaultDeviceName);
  // The code 'cancelled' maps to null, so a sign-in that the person broke off shows no error.
  const failure = lastSignInFailure && SIGN_IN_FAILURES[lastSignInFailure.code];
  const signIn = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    const deviceName = name.trim();
    // A name of spaces trims to an empty string. Then no input is sent at all, instead of an empty
    // name.
    void attempt(() => mainProcess.cloud.signIn.mutate(deviceName ? { deviceName } : undefined));
  };
  return (
    <form className="row-x" onSubmit={signIn}>
      <span className="dim whole">Name of this computer</span>
      <Field
        className="grow"
        label="Name of this computer"
        maxLength={100}
        value={name}
        onChange={({ currentTarget }) => setName(currentTarget.value)}
      />
      <Button type="submit" look="main">
        Sign in
      </Button>
      {failure && <EntryError>{failure}</EntryError>}
    </form>
  );
}

function SigningIn({ account: { signIn } }: { account: Known }) {
  const now = useNow();
  // In any other phase, or without a signIn, there is just this line, with no time left and no
  // buttons.
  if (signIn?.phase !== 'waiting_for_browser') return <p className="mid">Signing in…</p>;
  // Rounded up and never below 1: with 61 seconds left it says 2 minutes, and once the time is
  // past it still says 1.
  const minutes = Math.max(1, Math.ceil((Date.parse(signIn.expiresAt) - now) / 60_000));
  const reopen = async () => {
    // The call can succeed although no browser opened, so that is told here, while a rejected call
    // goes on to attempt.
    const { opened } = await mainProcess.cloud.reopenSignInPage.mutate();
    if (!opened) showToast({ text: 'No browser opened.' });
  };
  return (
    <div className="cloud-account" role="status">
      <p className="mid">Go on in your browser. It waits for {counted(minutes, 'minute')} more.</p>
      <div className="row-x">
        <Button isSmall onClick={() => attempt(reopen)}>
          Open the page again
        </Button>
        <Button look="bare" isSmall onClick={() => attempt(() => mainProcess.cloud.cancelSignIn.mutate())}>
          Cancel
        </Button>
      </div>
    </div>
  );
}

/**
 * A last error or a differing origin does not change the view. Each adds a line below the name,
 * and the person still counts as signed in.
 */
function SignedIn({ account: { account, lastError, originMismatch, configuredOrigin } }: { account: Known }) {
  return (
    <div className="cloud-account">
      <b>{account?.displayLogin ?? 'Signed in'}</b>
      <p className="mid">The sign-in is kept in this computer’s keychain.</p>
      {lastError && (
        <p className="dim">The cloud could not be reached at {timeOfDay(Date.parse(lastError.at))}.</p>
      )}
      {originMismatch && (
        <p className="dim">
          It belongs to {account?.origin}. To use {configuredOrigin}, sign out and in again.
        </p>
      )}
    </div>
  );
}

export function SignOut() {
  const account = useAccount();
  // Goes by the account and not by 'signed_in', so signing out is also offered in a state such as
  // 'locked' while an account is known. During a sign-in it is hidden.
  if (!account?.account || account.display === 'signing_in') return null;
  const signOut = async () => {
    const { remoteRevoked } = await mainProcess.cloud.signOut.mutate();
    // Any answer but 'yes' adds the request to remove this computer in the cloud by hand. The
    // toast says 'Signed out' either way.
    const rest =
      remoteRevoked === 'yes' ? '' : ' The cloud could not be told, so remove this computer there.';
    showToast({ text: `Signed out. All that is here stays.${rest}` });
  };
  return (
    <Button look="bare" isSmall onClick={() => attempt(signOut)}>
      Sign out
    </Button>
  );
}
