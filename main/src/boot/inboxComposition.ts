/*
 * Sets up the routers for approvals, questions, review items, human steps and gates on one
 * database wrapper. Events of the approval and question routers are passed on to the emitters of
 * the RPC layer, and approvals also update the dock badge. The returned hooks pause both routers
 * and, at a start, settle what the last process left waiting.
 */
import { loadCanonicalPrototypeHtml } from '../ipc/artifactHtml';
import type { AppServices } from '../ipc/services';
import { buildApprovalCreatedEvent, selectPendingApprovals } from '../orchestrator/approvalListing';
import {
  type ApprovalDecidedEvent,
  type ApprovalRequest,
  ApprovalRouter,
} from '../orchestrator/approvalRouter';
import { ArtifactRouter } from '../orchestrator/artifactRouter';
import { handleEntityWrite } from '../orchestrator/autoMintArtifacts';
import { makeDatabaseLike } from '../orchestrator/databaseLike';
import { bindApprovedDesignsForRun } from '../orchestrator/design/flowDesignBinding';
import { GateSideEffects } from '../orchestrator/gateSideEffects';
import { HumanStepManager } from '../orchestrator/humanStepManager';
import { IdeaComponentRouter } from '../orchestrator/ideaComponents';
import { buildQuestionCreatedEvent } from '../orchestrator/questionListing';
import { type QuestionRequest, QuestionRouter } from '../orchestrator/questionRouter';
import { ReviewItemRouter } from '../orchestrator/reviewItemRouter';
import { approvalEvents, emitGuarded, questionEvents } from '../orchestrator/rpc/events';
import type { BootHooks } from './bootStep';
import { designsFolder } from './designModeComposition';

/** Everything that waits for a person. Everybody else reaches it through `getInstance()`. */
export function createInbox(services: AppServices): BootHooks {
  const { databaseService, dockBadgeService, logger } = services;
  const db = makeDatabaseLike(databaseService);
  // Comes first, because the gate side effects below take this instance as a value.
  const reviewItemRouter = ReviewItemRouter.initialize(db);
  HumanStepManager.initialize(db, {
    refreshIdeaDocuments: (runId) => handleEntityWrite(db, runId, 'idea', logger),
  });
  GateSideEffects.initialize({
    ...{ db, reviewItemRouter, logger },
    // The artifact and idea component routers are fetched when a run binds its designs, not now,
    // so they may be initialized after the inbox.
    bindDesigns: (run) =>
      bindApprovedDesignsForRun(
        {
          ...{ db, logger },
          artifacts: ArtifactRouter.getInstance(),
          ideaComponentRouter: IdeaComponentRouter.getInstance(),
          snapshotBaseDir: designsFolder(),
          loadPrototypeHtml: ({ runId, atype }) => loadCanonicalPrototypeHtml(services, { runId, atype }),
        },
        run,
      ),
  });

  const approvals = ApprovalRouter.initialize(db, logger);
  // The router's request is turned into the event for the page with the help of the database,
  // which adds details such as the workflow name.
  approvals.on('approvalCreated', (request: ApprovalRequest) =>
    emitGuarded(approvalEvents, 'created', buildApprovalCreatedEvent(request, db)),
  );
  approvals.on('approvalDecided', (event: ApprovalDecidedEvent) =>
    emitGuarded(approvalEvents, 'decided', event),
  );
  // Counts the pending approvals in the database each time instead of adding and subtracting, so a
  // missed event cannot leave the badge off for good. Questions are not counted.
  const showHowManyWait = () => dockBadgeService.setBadgeCount(selectPendingApprovals(db).length);
  approvals.on('approvalCreated', showHowManyWait);
  approvals.on('approvalDecided', showHowManyWait);

  const questions = QuestionRouter.initialize(db, logger);
  questions.on('questionCreated', (request: QuestionRequest) =>
    emitGuarded(questionEvents, 'created', buildQuestionCreatedEvent(request, db)),
  );
  questions.on('questionAnswered', (event) => emitGuarded(questionEvents, 'answered', event));

  return {
    // Once paused, clearing a run's requests still releases their callers, but questions,
    // approvals and run statuses stay open in the database for the next start.
    pause() {
      approvals.pause();
      questions.pause();
    },
    recover: {
      // The badge is set here directly, so it shows the right number after a start even if no
      // approval event follows.
      approvals() {
        approvals.recoverStaleAwaitingReview();
        showHowManyWait();
      },
      // Stale questions are dealt with before the answers left over are carried out. The promise
      // is returned so that the recovery can wait for it; the option tells the router that no
      // sessions can begin at this point.
      questions() {
        questions.recoverStaleAwaitingInput();
        return questions.carryOutLeftAnswers({ canBeginSessions: false });
      },
    },
  };
}
