/**
 * What the program asks the user's own `claude` outside all chats. Sign-in, the list of models and the meters of
 * usage are built on it.
 *
 *   claudeAuthStatus.ts   who is signed in
 *   claudeQuestion.ts     what the account may use, and whatever else needs no turn
 */
export { probeClaudeAuthStatus } from './claudeAuthStatus';
export { askClaude, type ClaudeAgentAccess } from './claudeQuestion';
