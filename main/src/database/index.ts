/**
 * The one SQLite file in which the application keeps everything it knows.
 *
 * Start with database.ts: the connection, what happens to the file at a start, and every operation by name.
 *   schema.sql, migrations/   the tables, from the first release to this one
 *   migrationRunner.ts        applies the migrations that a file has not had
 *   log.ts                    has a thread of its own wait for the disk, which logMover.ts is
 *   repositories/             projects, sessions and panels with what was said, printed and changed in them
 *
 * Other tables belong to the modules that write them, over the same connection.
 *
 * The orchestration core must run without the SQLite binding. It takes a `DatabaseLike`, and imports from here
 * only statement.ts and askText.ts, each by its own path.
 */
export { hashAskText } from './askText';
export { DatabaseService, type SchemaVersionStatus } from './database';
export { databaseService, setDatabaseService } from './registry';
export type { ConversationMessage } from './repositories/conversationMessages';
export type { ExecutionDiff, ExecutionDiffStats } from './repositories/executionDiffs';
export type { SessionOutput } from './repositories/outputs';
export type { Project } from './repositories/projects';
export type { PromptMarker } from './repositories/promptMarkers';
export type { SessionSummary } from './repositories/sessionSummaries';
export type { DbSession } from './repositories/sessions';
export { WebTabsRepository } from './repositories/webTabs';
