/**
 * The orchestration core: what agents and people work on, and who may do what. It gets the desktop, the database and
 * the services handed to it, so that it runs without them. The modules right here are the ones that everybody knows;
 * what stands behind them lives in a folder for each subject, which introduces itself.
 *
 *   Backlog     `TaskChangeRouter` writes ideas, epics and tasks, `selectProjectBacklog` reads them; backlog/
 *   Sprints     `SprintLaneStore`; sprintLanes/
 *   Inbox       `ReviewItemRouter`, `ApprovalRouter` and `QuestionRouter`: what waits for a person; inbox/
 *   Workflows   `WorkflowRegistry`; workflowStore/ keeps them, runs/ begins their runs, workflows/ holds the built-in
 *               ones, prompts/ what their agents are told. dynamicWorkflows/ follows those that an agent makes itself.
 *   Agents      `AgentOverrideRouter`; agents/. mcpServer/ offers them the program's tools, and shellHooks/ are the
 *               scripts that Claude Code starts in a terminal.
 *   Sessions    sessions/ and sessionSummary/
 *   The page    rpc/: one router for each subject, and the contracts of what they call
 *
 * `appendEntityEvent` writes the history that backlog and inbox share. Nothing is imported through this file.
 */
export {};
