/*
 * Covers the picture of a tab when its page is blocked, with a title, an explanation and a button
 * to load it again. The words come from the tab's state first and from the error code only when no
 * special state applies.
 */
import type { WebTabSnapshot } from '../../../shared/types/webViewer';
import { Button } from '../components/basics/Button';
import { Quiet } from '../components/states/Quiet';
import { mainProcess } from '../data/mainProcess';
import { attempt } from '../overlays/toastMessages';
import { partsOf } from './address';

/** Lies over the picture while there is nothing to see, and says why. */
export function Obstacle({ tab }: { tab: WebTabSnapshot }) {
  // While the page loads, a reason may still be there from the last try, so loading hides it.
  if (tab.loading || !tab.blockedReason) return null;
  const { title, about } = inWords(tab);
  const reload = () => attempt(() => mainProcess.webViewer.reload.mutate({ tabId: tab.tabId }));
  return (
    <div className="obstacle">
      <Quiet title={title} about={about}>
        <Button onClick={() => reload()}>Load it again</Button>
      </Quiet>
    </div>
  );
}

/**
 * The keys have to match `blockedReason` letter for letter; a code without an entry is shown as it
 * is.
 */
const SENTENCES: Record<string, string> = {
  ERR_CONNECTION_REFUSED: 'Nothing answers there. Perhaps its server is not running.',
  ERR_NAME_NOT_RESOLVED: 'There is no site of this name.',
  ERR_INTERNET_DISCONNECTED: 'This computer has no network.',
  ERR_CONNECTION_TIMED_OUT: 'Nothing answered in time.',
  ERR_TIMED_OUT: 'Nothing answered in time.',
  ERR_TOO_MANY_REDIRECTS: 'It sends whoever asks round in circles.',
  ERR_EMPTY_RESPONSE: 'It answered without a word.',
};

/**
 * The three special states go first because each has its own title. What is left is looked up by
 * its code: ERR_TIMED_OUT gives a sentence, while an unlisted ERR_FAILED on a tab without a host
 * reads "The page: ERR_FAILED".
 */
function inWords({ state, blockedReason, currentUrl }: WebTabSnapshot): { title: string; about: string } {
  const reason = blockedReason ?? '';
  const host = partsOf(currentUrl ?? '')?.host ?? 'The page';
  if (state === 'crashed') {
    return { title: 'This page has crashed', about: 'Its address is kept. What was typed in it is lost.' };
  }
  if (state === 'certificate_error') {
    return {
      title: 'This page cannot prove who it is',
      about: `Its certificate is not to be trusted, so nothing was loaded. ${reason}`,
    };
  }
  if (state === 'auth_required') {
    return {
      title: 'This page wants a name and a password at the door',
      about: 'Browser tabs cannot give them. Pages with a sign-in form of their own work.',
    };
  }
  return { title: 'The page could not be loaded', about: SENTENCES[reason] ?? `${host}: ${reason}` };
}
