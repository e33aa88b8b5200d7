/*
 * Tells the person whether the session's agent may act on the page or only watch it, and since
 * when. The button revokes the consent in the main process. Nothing is changed here by hand: what
 * is shown follows the `rights` that are passed in, and the facts of the session stand below.
 */
import { Eye, MousePointer2 } from 'lucide-react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { mainProcess } from '../data/mainProcess';
import { attempt } from '../overlays/toastMessages';
import { SessionFacts } from '../sessions/SessionFacts';
import type { AgentRights } from './consentData';

interface PageAsideProps {
  session: Session;
  tabId: string;
  rights: AgentRights;
}

/** Says what agents may do with the page, and takes it back. */
export function PageAside({ session, tabId, rights: { capability, since } }: PageAsideProps) {
  const name = AGENT_PROVIDER_LABELS[session.agentProvider];
  // Only 'drive' lets the agent press and type. Any other capability is put as watching, in the
  // icon and in both sentences.
  const mayDrive = capability === 'drive';
  // The call names just the tab, so the consent is taken back as a whole and not step by step from
  // acting to watching.
  const stop = () => attempt(() => mainProcess.webViewer.revokeConsent.mutate({ tabId }));
  return (
    <>
      <section>
        <h2 className="h4">On this page</h2>
        <Line icon={mayDrive ? MousePointer2 : Eye} meta={since && <Ago then={since} />}>
          {mayDrive ? `${name} may act` : `${name} may watch`}
        </Line>
        <p className="dim page-rights">
          It reads the page, its console and its requests.{' '}
          {mayDrive ? 'It can press and type.' : 'It cannot press or type.'}
        </p>
        <Button isSmall onClick={() => stop()}>
          Stop it
        </Button>
      </section>
      <SessionFacts session={session} />
    </>
  );
}
