/*
 * Puts design mode together: the agents' tools, the handoff of designs, the outbox that carries
 * feedback into a session, the servers behind the prototypes, and the launch of design sessions
 * from an answered question. The parts are joined by closures that read `services.chats` only when
 * called, because the chats are made in a later slot. What an earlier run left over is taken up at
 * two times: handoffs during boot recovery, and feedback, silent sessions and left answers after
 * the first paint.
 */
import { randomUUID } from 'node:crypto';
import { cpus, loadavg } from 'node:os';
import { DESIGN_KICKOFF_PROMPT } from '../../../shared/types/designKickoff';
import { DESIGN_FEEDBACK_ATYPES as PROTOTYPE_TYPES } from '../../../shared/types/feedback';
import { loadCanonicalPrototypeHtml } from '../ipc/artifactHtml';
import { registerDesignPrototypeHandlers } from '../ipc/designPrototypes';
import { registerScriptedFrameOrigin, unregisterScriptedFrameOrigin } from '../ipc/frameNavigationGuard';
import type { AppServices } from '../ipc/services';
import { ArtifactRouter, type CurrentPrototype } from '../orchestrator/artifactRouter';
import { findEntityById } from '../orchestrator/backlog/entityTable';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import {
  DesignFeedbackOutbox,
  DesignHandoffService,
  recoverDesignHandoffs,
  registerDesignTools,
} from '../orchestrator/design';
import { getCurrentApprovedDesign, readApprovedPage } from '../orchestrator/design/approvedDesigns';
import type { DesignLaunchFailure } from '../orchestrator/design/designSessionLaunch';
import { setDesignBatchNotifier } from '../orchestrator/feedback/designBatchNotifier';
import { FeedbackRouter } from '../orchestrator/feedbackRouter';
import { findIdeaBusyReason } from '../orchestrator/ideaBusy';
import { IdeaComponentRouter } from '../orchestrator/ideaComponents';
import { listIdeaArtifactLinks } from '../orchestrator/ideaComponents/listIdeaArtifactLinks';
import { DESIGN_MODE_OPTION } from '../orchestrator/questionGateEffects';
import { QuestionRouter } from '../orchestrator/questionRouter';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { TaskChangeRouter } from '../orchestrator/taskChangeRouter';
import { pushToPage } from '../pushToPage';
import { DesignFrameWatchdog, DesignPrototypeServerManager, FrameProcesses } from '../services/previews';
import { createDesignSession } from '../services/sessions/designSession';
import { validateDesignIdeaLink } from '../services/sessions/ideaLinks';
import { inBackground } from '../utils/background';
import { errorMessage } from '../utils/errorMessage';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import type { BootHooks } from './bootStep';
import { quickSessionServices } from './chatComposition';

/**
 * Optional, because design mode sits in a feature slot and the program may run without it.
 */
declare module '../ipc/services' {
  interface AppServices {
    /** The page that was last made for an idea. Null for an idea without one. */
    loadIdeaPage?: (ideaId: string) => Promise<string | null>;
  }
}

/** Where each idea has the pages that were approved for it. */
export const designsFolder = () => getHalvoranSubdirectory('artifacts', 'designs');

/** Lets people shape the design of an idea together with an agent. */
export function composeDesignMode(services: AppServices): BootHooks {
  const { databaseService, logger } = services;
  const db = makeDatabaseLike(databaseService);
  const artifacts = ArtifactRouter.getInstance();
  const prototypeServers = servePrototypes(services);

  registerDesignTools({ db });
  // Recovery gets the `depsBag` that this call answers, so handoffs taken up after a restart work
  // with the dependencies of the live service.
  const { depsBag } = DesignHandoffService.initialize({
    ...{ db, artifacts, logger },
    snapshotBaseDir: designsFolder(),
    loadPrototypeHtml: (prototype) => loadPage(services, prototype),
    announceIdeaChange: (ideaId) => TaskChangeRouter.getInstance().announceIdeaChange(ideaId),
    ideaComponentRouter: IdeaComponentRouter.getInstance(),
  });
  // The FeedbackRouter must already be initialized, which createFeedback does in an earlier slot.
  const outbox = new DesignFeedbackOutbox({
    ...{ db, artifacts, logger },
    feedbackRouter: FeedbackRouter.getInstance(),
    // The batch id becomes the id of the message. A batch that is dispatched again therefore
    // replaces its copy that still waits in the queue, instead of being said twice.
    dispatchTurn: ({ sessionId, prompt, batchId }) =>
      sayInDesignSession(services, sessionId, prompt, batchId),
  });
  // `void` lets the notifier return without waiting for the delivery. `pause` takes the notifier
  // away again, so batches sent during the quit are no longer driven from here.
  setDesignBatchNotifier((batchId) => void outbox.drive(batchId, 'sent'));
  services.loadIdeaPage = (ideaId) => loadIdeaPage(services, ideaId);
  launchDesignSessions(services);

  return {
    recover: { designHandoffs: () => recoverDesignHandoffs(depsBag) },
    // The chats exist by now, so messages can be sent. Left answers come last because they may
    // make new design sessions, which beginSilentSessions could otherwise find without a message
    // and begin a second time.
    async afterFirstPaint() {
      await outbox.recoverOnBoot();
      await beginSilentSessions(services);
      await QuestionRouter.getInstance().carryOutLeftAnswers({ canBeginSessions: true });
    },
    pause: () => setDesignBatchNotifier(undefined),
    // The window may close before the program stops, so `stopAll` can be called twice in one run.
    windowClosed: () => prototypeServers.stopAll(),
    stop: () => prototypeServers.stopAll(),
  };
}

/**
 * Used by the handoff and by the prototype servers, so both get a page in the same way.
 */
function loadPage(services: AppServices, { runId, atype, committed }: CurrentPrototype) {
  return loadCanonicalPrototypeHtml(services, { runId, atype, committed });
}

/**
 * Tries the prototype linked to the idea first and falls back to the page that was approved last.
 * An unknown idea gives null at once.
 */
async function loadIdeaPage(services: AppServices, ideaId: string): Promise<string | null> {
  const db = makeDatabaseLike(services.databaseService);
  const projectId = findEntityById(db, ideaId, 'idea')?.row.project_id;
  if (projectId === undefined) return null;
  const listForRun = (project: number, runId: string) =>
    ArtifactRouter.getInstance().listForRun(project, runId);
  const links = await listIdeaArtifactLinks(db, listForRun, projectId, ideaId);
  // The first link for the prototype counts. Without one, or without an artifact on it, `shown` is
  // undefined and the approved page is read.
  const shown = links.find(({ component }) => component === 'prototype')?.artifact;
  // Keeps the type only if it is one of the known prototype types. An artifact of another type
  // leaves `atype` undefined and so leads to the approved page too.
  const atype = PROTOTYPE_TYPES.find((type) => type === shown?.atype);
  const page = shown && atype ? await loadCanonicalPrototypeHtml(services, { ...shown, atype }) : null;
  // Its session may be gone, and what was approved stays.
  return page ?? readApprovedPage(designsFolder(), getCurrentApprovedDesign(db, ideaId));
}

/**
 * Watchdog and server manager need each other: the manager is built with the watchdog, and the
 * watchdog asks the manager for its targets. The arrow in `getTargets` puts off reading
 * `prototypeServers`, a const that is set only further down. Were it called while the watchdog is
 * being constructed, it would throw.
 */
function servePrototypes(services: AppServices): DesignPrototypeServerManager {
  const { shell, logger } = services;
  const frames = new FrameProcesses(logger);
  const watchdog = new DesignFrameWatchdog({
    getTargets: () => prototypeServers.getTargets(),
    getFrames: () => frames.read(services.getMainWindow()?.page),
    getMetrics: shell.app.createProcessMeter(),
    // Forgets the process first, and so also when `process.kill` throws because the process has
    // already ended.
    killPid(pid) {
      frames.forget(pid);
      process.kill(pid, 'SIGKILL');
    },
    sendToRenderer: (event) => pushToPage('design:proto-server:event', event),
    cpuCount: cpus().length,
    // The first of the three values is the average of the last minute. On Windows Node always
    // answers 0.
    getLoad: () => loadavg()[0] ?? 0,
    logger,
  });
  const prototypeServers = new DesignPrototypeServerManager({
    // The lookup takes a list of runs, here with a single one. Without a current prototype its
    // empty answer is passed on and no page is loaded.
    async loadHtml(runId) {
      const prototype = await ArtifactRouter.getInstance().findCurrentPrototype([runId]);
      return prototype && loadPage(services, prototype);
    },
    watchdog,
    registerOrigin: registerScriptedFrameOrigin,
    unregisterOrigin: unregisterScriptedFrameOrigin,
    // Shares its channel with the watchdog's events, so the page has to tell them apart by their
    // content.
    onServerStopped: (runId) => pushToPage('design:proto-server:event', { runId, kind: 'server-stopped' }),
    logger,
  });
  registerDesignPrototypeHandlers(shell.messaging, { prototypeServers, logger });
  return prototypeServers;
}

/** The session's chat shows it like a message of the person. One of the same id that still waits goes. */
async function sayInDesignSession(
  services: AppServices,
  sessionId: string,
  text: string,
  id: string = randomUUID(),
): Promise<void> {
  const { databaseService, panelManager, chats } = services;
  // Throws, as does the check for a panel below, so that the caller learns that nothing was
  // delivered. The outbox sees a rejected dispatch and not a silent loss.
  if (!databaseService.getSession(sessionId)) throw new Error(`design session ${sessionId} no longer exists`);
  const panel = panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'claude');
  if (!panel) throw new Error(`design session ${sessionId} has no Claude panel to deliver the turn to`);
  // Must come before `send`, or it could take away the message just added. With a fresh random id
  // there is nothing to remove.
  chats.laneOf(panel).dequeue(panel.id, id);
  await chats.send(panel, { text, id });
}

/**
 * Keeps a strict order: sayInDesignSession throws without a Claude panel, so the panel is made
 * first, and its chat is opened before the first message goes in.
 */
async function kickOff(services: AppServices, sessionId: string): Promise<void> {
  const panel = await services.panelManager.createPanel({ sessionId, type: 'claude', title: 'Chat' });
  await services.chats.open(panel);
  await sayInDesignSession(services, sessionId, DESIGN_KICKOFF_PROMPT);
}

/** The program may have ended between the making of a design session and its first message. */
async function beginSilentSessions(services: AppServices): Promise<void> {
  const { databaseService, panelManager, sessionManager, logger } = services;
  for (const { id, design_idea_id, archived } of databaseService.getAllSessions()) {
    if (design_idea_id === null || archived) continue;
    const chats = panelManager.getPanelsForSession(id).filter(({ type }) => type === 'claude');
    // One message in one of its Claude panels is enough to count as begun: with two panels holding
    // 0 and 3 messages the session is skipped. For a session without panels `some` is false, so it
    // is begun as well.
    if (chats.some((chat) => sessionManager.getPanelConversationMessages(chat.id).length > 0)) continue;
    // Not awaited, so the loop goes on to the next session while this one begins. An existing
    // panel is reused, and only a session without one goes through kickOff, which makes it.
    inBackground(`[Main] beginning the design session ${id}`, logger, () =>
      chats.length > 0 ? sayInDesignSession(services, id, DESIGN_KICKOFF_PROMPT) : kickOff(services, id),
    );
  }
}

/** For a run whose gate a person answers with the wish to design the idea first. */
function launchDesignSessions(services: AppServices): void {
  const { databaseService, logger } = services;
  const db = makeDatabaseLike(databaseService);
  // Hands the router what it needs to turn such an answer into a session: check the idea, make the
  // session, begin its chat, and dismiss it or report if that fails.
  QuestionRouter.getInstance().setDesignSessionLaunchDeps({
    validateIdeaLink(ideaId, projectId, runId) {
      const link = validateDesignIdeaLink(db, ideaId, projectId);
      // Asked only for a valid link. For an invalid one `busy` is false, and the link goes back
      // with its own error; a valid link to a busy idea is answered with the reason instead.
      const busy = link.ok && findIdeaBusyReason(db, ideaId, runId);
      return busy ? { ok: false, error: busy.message } : link;
    },
    createDesignSession: ({ projectId, ideaId }) =>
      createDesignSession(quickSessionServices(services), ideaId, { projectId }),
    kickoffDesignPanel: ({ sessionId }) => kickOff(services, sessionId),
    dismissSession: (sessionId) => quickSessionServices(services).discardSession(sessionId),
    // An error of the report itself ends in the log, so it does not reach the router as a second
    // failure.
    reportLaunchFailure: (failure) =>
      reportLaunchFailure(failure).catch((error: unknown) => {
        const { ideaId, runId } = failure;
        const context = { ideaId, runId, error: errorMessage(error) };
        logger.error('[Main] design-mode fork: failed to report launch failure', context);
      }),
  });
  logger.info('[Main] design-mode-fork launch deps wired');
}

/**
 * Files the failure as a finding on the idea that does not block, with two ways to go on in its
 * text. The option's name comes from the constant of the question gate, so the advice matches the
 * answer offered there.
 */
function reportLaunchFailure({ projectId, ideaId, runId, error }: DesignLaunchFailure) {
  return ReviewItemRouter.getInstance().applyReviewItem(projectId, {
    ...{ op: 'create', actor: 'orchestrator', kind: 'finding', severity: 'error', blocking: false, runId },
    title: 'Design mode launch failed',
    body:
      `The approve-idea gate's design-mode fork could not launch a design session for idea ${ideaId} (run ${runId}): ` +
      `${error}\n\nOpen the idea's prototype from the backlog and start a design session manually, or re-run the ` +
      `planner and pick "${DESIGN_MODE_OPTION}" again.`,
    entityType: 'idea',
    entityId: ideaId,
    payload: { kind: 'finding', category: 'design-mode-launch' },
  });
}
