/*
 * Turns open consent requests into asks for the person and renders nothing itself. Each request is
 * joined with its session, which supplies the title and the agent's label, and the reply goes back
 * to the main process under the request's id.
 */
import { useMemo } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { WebConsentRequest } from '../../../shared/types/webViewer';
import type { Ask } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { mainProcess } from '../data/mainProcess';
import { useSessions } from '../sessions/sessionStore';
import { partsOf } from './address';
import { useWebConsent } from './consentData';

/** Agents wait for the person's word before they touch a tab, and nobody may be looking at it. */
export function WebConsentAsks() {
  const requests = useWebConsent()?.requests;
  const sessions = useSessions();
  useAskSource(
    'webTabs',
    useMemo(
      () =>
        (requests ?? []).flatMap((request) => {
          const session = sessions?.find(({ id }) => id === request.sessionId);
          // A request whose session is not in the list, or not loaded yet, gives an empty array
          // and so no ask. It turns up once the sessions include it, since the memo depends on
          // both.
          return session ? [consentAsk(request, session)] : [];
        }),
      [requests, sessions],
    ),
  );
  return null;
}

function consentAsk(request: WebConsentRequest, session: Session): Ask {
  const { requestId, tabId, capability, origin, reason, requestedAt } = request;
  const asker = AGENT_PROVIDER_LABELS[session.agentProvider];
  // A missing origin becomes '', which does not parse, so partsOf answers null and the question
  // speaks of "this page".
  const site = partsOf(origin ?? '')?.host ?? 'this page';
  const isToDrive = capability === 'drive';
  return {
    id: `webConsent:${requestId}`,
    place: { view: 'session', item: session.id },
    tab: tabId,
    title: session.name,
    asker,
    question: isToDrive ? `Let ${asker} use ${site}?` : `Let ${asker} read ${site}?`,
    about: [reason && `“${reason}”`, 'Ends when the page is left or loaded again.'].filter(Boolean).join(' '),
    since: requestedAt,
    isOfScreen: true,
    answers: [
      { label: 'Let it', given: isToDrive ? 'It may' : 'It may read', isConsent: true },
      isToDrive
        ? { label: 'Only watch', given: 'It only watches' }
        : { label: 'Keep it out', given: 'It stays out' },
    ],
    async reply({ numbers: [number] }) {
      // Answers are numbered from 1, so the order of the list above matters: the first one allows,
      // whatever else comes back denies.
      const decision = number === 1 ? 'allow' : 'deny';
      const { answered } = await mainProcess.webViewer.respondConsent.mutate({ requestId, decision });
      if (!answered) throw new Error('The page has changed, or it took too long. The agent will ask again.');
    },
  };
}
