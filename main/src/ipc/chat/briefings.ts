import type { AgentLane } from '../../services/panelLanes';

const PLACE =
  'You are working in a Halvoran session: a git worktree with a branch of its own, in which the user sees your ' +
  'changes as a diff and lands them when they are ready. Stay inside this folder, and leave merging and pushing ' +
  'to the user unless they ask for it.';

/** As the first message of a terminal it would otherwise set the agent to work. */
const WAIT = 'This message is only an introduction: answer with one short line and wait for the first task.';

/** Added to the system prompt of Claude's terminal. */
export const QUICK_PTY_BRIEFING = PLACE;

export const QUICK_CODEX_PTY_BRIEFING = `${PLACE} ${WAIT}`;
export const QUICK_OMP_PTY_BRIEFING = `${PLACE} ${WAIT}`;
export const CODEX_CHAT_BRIEFING = PLACE;

/** The first messages of terminals that take no addition to their system prompt. */
export const FIRST_MESSAGES: Partial<Record<AgentLane, string>> = {
  'codex-pty': QUICK_CODEX_PTY_BRIEFING,
  'omp-pty': QUICK_OMP_PTY_BRIEFING,
  'pi-pty': QUICK_OMP_PTY_BRIEFING,
};

/** Added to the system prompt of each structured turn, where the agent has a place for it. */
export const CHAT_BRIEFINGS: Partial<Record<AgentLane, string>> = { 'codex-sdk': CODEX_CHAT_BRIEFING };
