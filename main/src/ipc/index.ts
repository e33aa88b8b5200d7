/**
 * What the page asks for by name. Each module right here answers one family of requests; requests.ts is how, and
 * services.ts the record of everything that handlers may be given. Other questions come through orchestrator/rpc; the
 * `create...Ops` functions here answer those.
 *
 *   Sessions   session.ts and sessionOps.ts; sessions/ begins and ends them
 *   Chats      chat/ carries a person's words to the agents, claudePanel.ts their settings
 *   Git        git.ts; sessionGit/ does the work
 *   Projects   project.ts; projects/ does the work
 *   Safety     senderGuard.ts and frameNavigationGuard.ts: who may ask at all; validateInput.ts: what may be asked
 *
 * The handlers are registered by handlerComposition.ts and chatComposition.ts. Nothing is imported through this file.
 */
export {};
