/*
 * Opens the first steps when there is no project and reveals the page underneath at the right
 * moment. Inside the dialog, the steps show their own state, while useObstacle asks the same
 * sources for the first gap and holds back Start with it. Starting closes the dialog, sets a
 * default agent where needed and then triggers the shortcut for a new session.
 */
import { useQuery } from '@tanstack/react-query';
import { Play } from 'lucide-react';
import { useEffect, useLayoutEffect } from 'react';
import { type AgentProvider, DEFAULT_AGENT_PROVIDER } from '../../../shared/agents/providers';
import { PROVIDER_DEFAULT_RUNTIME } from '../../../shared/agents/runtimes';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { performShortcut, useActions } from '../actions/keyboard';
import { gitQuery } from '../agentTools/agentTools';
import { Button } from '../components/basics/Button';
import { changeSettings } from '../data/changeSettings';
import { useValue } from '../data/store';
import { useSettings } from '../data/useSettings';
import { enterDemo } from '../demo/enterDemo';
import { Dialog } from '../overlays/Dialog';
import { attempt } from '../overlays/toastMessages';
import { projectsQuery, useCurrentProject } from '../projects/projects';
import { versionQuery } from '../updates/versionQuery';
import { AgentsStep } from './AgentsStep';
import { GitStep, IdentityStep } from './GitSteps';
import { isWelcoming } from './isWelcoming';
import { RepositoryStep } from './RepositoryStep';
import { useHasAgent, useInstalledAgents } from './useHasAgent';

/** Lies over the page until there is something to work with, or the person has closed it. */
export function Welcome() {
  const { data: projects, isPending } = useQuery(projectsQuery);
  // False while the projects are still loading, too, which is why the layout effect below also
  // looks at isPending.
  const hasNoProject = projects?.length === 0;
  const isOpen = useValue(isWelcoming);
  // This only ever opens the dialog. A project that is added meanwhile does not close it, so the
  // person can finish the other steps.
  useEffect(() => {
    if (hasNoProject) isWelcoming.set(true);
  }, [hasNoProject]);
  useLayoutEffect(() => {
    // With no project, the first pass does nothing, as the dialog is not open yet. The effect
    // above opens it, and the next pass reveals the page behind it. With a project, the page is
    // revealed at once.
    if (!isPending && (isOpen || !hasNoProject)) showPage(!hasNoProject);
  }, [isPending, isOpen, hasNoProject]);
  const close = () => isWelcoming.set(false);
  return (
    <Dialog label="First steps" className="welcome" staysOpen isOpen={isOpen} onClose={close}>
      <FirstSteps onClose={close} />
    </Dialog>
  );
}

/** The document hides the page where there was no project last time, or it would flash up before the first steps. */
function showPage(hasProject: boolean): void {
  document.getElementById('root')?.style.removeProperty('visibility');
  // Remembered for the next start, when the document must decide about hiding before any project
  // is loaded.
  if (hasProject) localStorage.setItem('hasProject', 'true');
  else localStorage.removeItem('hasProject');
}

function FirstSteps({ onClose }: { onClose: () => void }) {
  const obstacle = useObstacle();
  // Undefined until the query answers. The demo is offered only on an explicit false, so it does
  // not appear and vanish again.
  const isDemo = useQuery(versionQuery).data?.isDemo;
  const [installed] = useInstalledAgents();
  const start: Action = {
    id: 'welcome.start',
    label: 'Start',
    keys: 'enter',
    disabledBecause: () => obstacle,
    run: () => {
      onClose();
      // Settings change only if the first installed agent is not the default one, and beginWith
      // then fills in a runtime only where none is set.
      if (installed && installed !== DEFAULT_AGENT_PROVIDER) void attempt(() => beginWith(installed));
      setTimeout(() => performShortcut('newSession')); // once the keys belong to the page again
    },
  };
  useActions([start]);
  return (
    <>
      <div className="steps" tabIndex={-1} ref={takeFocus}>
        <h1>Let's get your agents to work</h1>
        <p className="lead">
          Each one gets its own copy of your repository. You read, answer and land what is good.
        </p>
        <GitStep />
        <IdentityStep />
        <AgentsStep />
        <RepositoryStep />
        <Reports />
      </div>
      <footer className="dialog-foot">
        {isDemo === false && (
          <>
            <Button look="bare" icon={Play} onClick={enterDemo}>
              Try the demo
            </Button>
            <span className="dim">with a sample repository and scripted agents, nothing is sent</span>
          </>
        )}
        <span className="grow" />
        <ActionButton look="main" action={start} />
      </footer>
    </>
  );
}

/** Enter then starts, and opens none of the hints. A field that waits for words keeps the focus. */
function takeFocus(steps: HTMLElement | null): void {
  // The name field of the identity form focuses itself on mounting and is then left alone. React
  // also calls this with null on unmounting, hence the optional chaining.
  if (!steps?.contains(document.activeElement)) steps?.focus();
}

/** Work begins with an agent that is there, unless the person has chosen one. */
const beginWith = (provider: AgentProvider) =>
  changeSettings(({ defaultAgentRuntime = PROVIDER_DEFAULT_RUNTIME[provider] }) => ({ defaultAgentRuntime }));

/** Nobody should find out later what was sent. */
function Reports() {
  const { errorReportingEnabled, usageMetricsEnabled } = useSettings()?.telemetry ?? {};
  const sends = useQuery(versionQuery).data?.sends;
  // Something is named only if the person's setting and the running version both allow it. With
  // both, the sentence reads "counts of use and error reports"; with neither, or before the
  // answers are in, there is no paragraph.
  const sent = [
    usageMetricsEnabled && sends?.countsOfUse && 'counts of use',
    errorReportingEnabled && sends?.errorReports && 'error reports',
  ].filter(Boolean);
  if (sent.length === 0) return null;
  return (
    <p className="dim">
      Halvoran sends {sent.join(' and ')}, nothing of your code or conversations. You can switch that off in
      Settings, under Privacy and reports.
    </p>
  );
}

/** The first thing that is still missing. */
function useObstacle(): string | undefined {
  // All three sources are read before the first return, as hooks must run in the same order on
  // each render. The checks follow the order of the steps on screen, so the reason given is the
  // topmost gap; undefined means that nothing stands in the way.
  const git = useQuery(gitQuery).data?.state;
  const hasAgent = useHasAgent();
  const project = useCurrentProject();
  if (git !== 'ready') return git === 'identity' ? 'Say who signs the commits.' : 'Git is missing.';
  if (!hasAgent) return 'Install an agent first.';
  return project ? undefined : 'Choose a repository first.';
}
