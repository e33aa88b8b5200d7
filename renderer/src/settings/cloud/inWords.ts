/** What the sign-in and the sync tell, as people say it. */
import type { CloudSignInFailureCode } from '../../../../shared/types/cloudAccount';
import type { RemoteSyncProjectStatus } from '../../../../shared/types/remoteSync';
import type { MarkKind } from '../../components/basics/Mark';
import { timeOfDay } from '../../components/time';
import { counted } from '../../components/words';

const ASK_AGAIN = 'Try again in a few minutes.';

/**
 * Each failure code needs an entry, or the Record does not compile. Null means that the form shows
 * no error.
 */
export const SIGN_IN_FAILURES: Record<CloudSignInFailureCode, string | null> = {
  cancelled: null, // they know
  expired: 'Nobody signed in within the time. Start again.',
  network: 'The cloud could not be reached. Check the connection and try again.',
  rate_limited: `Too many tries. ${ASK_AGAIN}`,
  service_unavailable: `The cloud has trouble right now. ${ASK_AGAIN}`,
  upgrade_required: 'The cloud needs a newer version of Halvoran. Update it first.',
  bad_response: `The cloud gave an answer that makes no sense. ${ASK_AGAIN}`,
  invalid_code: 'The browser came back with a sign-in that no longer holds. Start again.',
  bad_request: 'The cloud refused this computer’s name or sign-in. Choose another name.',
  ref_code_taken: 'Another computer has these letters already. Start again and choose others.',
  secrets_unavailable: 'The keychain did not take the sign-in. Unlock it and start again.',
  unexpected: 'Signing in did not work. Start again.',
  bad_origin: 'The cloud’s address in the settings cannot be used.',
  no_callback: 'This computer let no browser call back. Check its firewall and start again.',
  no_browser: 'No browser opened. Choose a standard browser for this computer and start again.',
};

interface Standing {
  mark: MarkKind;
  label?: string;
  text: string;
}

/**
 * The standing depends on neither the id nor the name, so a caller need not have them.
 */
type Project = Omit<RemoteSyncProjectStatus, 'projectId' | 'name'>;

/** How a project stands to those on the person's other computers. */
export function standingOf(project: Project, isSignedIn: boolean): Standing {
  // The order of these checks is the rule, since the first that fits wins. What keeps a project
  // waiting comes before passing states: one that is syncing but has held deletes still reads as
  // waiting.
  const { remoteProjectId, status, statusDetail, heldDeletes, syncing, backoffUntil } = project;
  const waits = (text: string): Standing => ({ mark: 'pause', label: 'Waiting', text });
  if (!remoteProjectId) return { mark: 'idle', label: 'Off', text: 'Only on this computer.' };
  if (!isSignedIn) return waits('Waits until you are signed in. Nothing is lost until then.');
  if (status === 'rewound') return waits('The database here is older than what was synced.');
  // These deletions have not reached the other computers. They stay held until the person confirms
  // them or brings the items back.
  if (heldDeletes > 0) {
    const items = counted(heldDeletes, 'item');
    return waits(`You deleted ${items} here. That is many, so your other computers still have them.`);
  }
  if (status === 'upgrade_required') return waits('Waits for a newer version of Halvoran on this computer.');
  if (status === 'storage_full') return waits('Your account is full. Delete or archive something to go on.');
  if (syncing) return { mark: 'run', text: 'Being made equal now.' };
  // A 404 is no outage that passes with time, so it skips this sentence even when a next try is
  // set. With the status 'error' it gets the advice below.
  if (backoffUntil && !statusDetail?.startsWith('404')) {
    return waits(`The cloud cannot be reached. It is tried again at ${timeOfDay(Date.parse(backoffUntil))}.`);
  }
  if (status === 'error' && statusDetail?.startsWith('404')) {
    return waits('This account does not have the project. Turn it off and on again to share it from here.');
  }
  // The detail goes into the sentence as it is: '500 internal' reads 'It did not work: 500
  // internal.'
  if (status === 'error') return { mark: 'fail', text: `It did not work: ${statusDetail ?? 'unknown'}.` };
  if (status === 'active') return { mark: 'done', label: 'Equal', text: 'The same on all your computers.' };
  // Any status not named above ends here.
  return { mark: 'wait', text: 'Begins soon.' };
}

/**
 * The keys are the words of the log, which are not all the same as the action kinds: the log says
 * 'merged' where the action is 'merge'. A word without an entry reads 'was settled'.
 */
const RESOLVED: Record<string, string> = {
  keep_current: 'was left as it stands',
  use_other: 'got the other text',
  merged: 'got both texts',
  recreated: 'was made again',
  moved: 'and what was in it were moved',
  children_deleted: 'took what was in it along',
  swapped: 'waits the other way round',
};

/**
 * Tried from top to bottom, and the first match wins. The codes with a sentence of their own must
 * therefore stand before the general pattern for 4xx and 5xx: '507 ' would otherwise read as
 * trouble in the cloud, while '503 ' is meant to get that far. The patterns hang on the exact
 * wording of the log, so a change there needs one here. The function gets the captured groups in
 * order, and null drops the line.
 */
const SENTENCES: [RegExp, (...found: string[]) => string | null][] = [
  [/^created remote project/, () => 'Began to be synced'],
  [/^checksum: match$/, () => null],
  [/^checksum: mismatch$/, () => 'The cloud holds something else than this computer'],
  [
    /^(\d+) held deletions confirmed$/,
    (count = '') => `${counted(Number(count), 'item')} deleted everywhere`,
  ],
  [/^restored (\d+) held deletions$/, (count = '') => `${counted(Number(count), 'item')} brought back`],
  [
    /^holding (\d+) deletions/,
    (count = '') => `${counted(Number(count), 'deletion')} held until you say that they are meant`,
  ],
  [/^conflict (\S+) resolved: (\w+)$/, (ref = '', how = '') => `${ref} ${RESOLVED[how] ?? 'was settled'}`],
  [
    /^tracker (.+) paused: (.+)$/,
    (tracker, other) => `${other} talks to ${tracker}, so this computer does not`,
  ],
  [/^paused .* while joining$/, () => 'The tracker waits until the first comparison is over'],
  [/^sync failed: 401 /, () => 'This computer was signed out from elsewhere'],
  [/^sync failed: 404 /, () => 'This account does not have the project'],
  [/^sync failed: 409 rewound$/, () => 'The database here turned out to be older than what was synced'],
  [/^sync failed: 426 /, () => 'The cloud asked for a newer version of Halvoran'],
  [/^sync failed: 507 /, () => 'The account was full'],
  [/^sync failed: [45]\d\d /, () => 'The cloud had trouble, so it is tried again'],
  [/^sync failed: 0 /, () => 'The cloud could not be reached'],
];

/** A line of the log: when, and what in a sentence. Null for what concerns nobody. */
export function logLineInWords(line: string): { at: number; text: string } | null {
  // The time is what stands before the first space, and joining the rest restores the message as
  // it was. A line without a space leaves an empty message.
  const [time = '', ...rest] = line.split(' ');
  const said = rest.join(' ');
  for (const [pattern, toSentence] of SENTENCES) {
    // None of the patterns has the g flag, so exec remembers no position and they can be used
    // again for each line.
    const found = pattern.exec(said);
    if (!found) continue;
    // The first entry of found is the whole match, so it is cut off: 'restored 3 held deletions'
    // passes just '3'.
    const text = toSentence(...found.slice(1));
    // Returns for null too. Going on would reach the raw text at the end and show a line such as
    // 'checksum: match' that is meant to be dropped.
    return text ? { at: Date.parse(time), text } : null;
  }
  // A message that no pattern fits is shown in the log's own words, so a new kind of line does not
  // vanish.
  return { at: Date.parse(time), text: said };
}
