import { errorMessage } from '../../utils/errorMessage';

export interface DesignSession {
  sessionId: string;
  runId: string;
  worktreePath: string;
}

export interface DesignLaunchFailure {
  projectId: number;
  ideaId: string;
  runId: string;
  error: string;
}

export interface DesignSessionLaunchDeps {
  /** `runId` is the run that asks for the launch. It works on the idea itself and does not make it busy. */
  validateIdeaLink: (
    ideaId: string,
    projectId: number,
    runId: string,
  ) => Answer<{ ok: true } | { ok: false; error: string }>;
  createDesignSession: (idea: { projectId: number; ideaId: string }) => Answer<DesignSession>;
  /** Sends the session's first message. */
  kickoffDesignPanel: (session: { sessionId: string; worktreePath: string }) => Answer<unknown>;
  dismissSession: (sessionId: string) => Answer<unknown>;
  reportLaunchFailure: (failure: DesignLaunchFailure) => Answer<unknown>;
}

type Answer<Result> = Result | Promise<Result>;

/**
 * Starts a design session for the idea that a run is planning. Never fails: what goes wrong is undone and
 * reported once.
 */
export async function launchDesignSession(
  deps: DesignSessionLaunchDeps,
  launch: { projectId: number; ideaId: string; runId: string },
): Promise<void> {
  const { projectId, ideaId, runId } = launch;
  let session: DesignSession | undefined;
  try {
    const link = await deps.validateIdeaLink(ideaId, projectId, runId);
    if (!link.ok) throw new Error(link.error);
    session = await deps.createDesignSession({ projectId, ideaId });
    await deps.kickoffDesignPanel({ sessionId: session.sessionId, worktreePath: session.worktreePath });
  } catch (error) {
    await quietly(() => session && deps.dismissSession(session.sessionId));
    await quietly(() => deps.reportLaunchFailure({ ...launch, error: errorMessage(error) }));
  }
}

/** The failure that is being dealt with is the one to tell. */
async function quietly(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error('[DesignSessionLaunch] A failed launch could not be cleared up:', error);
  }
}
