/*
 * Opens the application's SQLite file, brings its schema up to date and offers the repository
 * functions as methods on that one connection. The constructor prepares file and connection
 * without touching the schema, `readSchemaVersionStatus` compares the file with the migrations at
 * hand, and `initialize` does the work in a fixed order: base schema, migrations and repairs,
 * version number, free space. The operations below that hold no SQL of their own; they pass the
 * connection, and some also the logger, to a repository function.
 */
import { closeSync, mkdirSync, openSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../utils/ownerOnly';
import { shippedFile } from '../utils/shippedFile';
import { reclaimFreePages } from './freePages';
import { newestMigrationNumber } from './migrationFiles';
import { runFileBasedMigrations } from './migrationRunner';
import { addLaterBaseColumns } from './predecessor';
import {
  ensurePanelIndexes,
  reconcileSessionsPluginsColumn,
  reconcileWorkflowRunsShape,
} from './reconcilers';
import { ensureRemoteSyncTriggers } from './remoteSyncTriggers';
import * as messages from './repositories/conversationMessages';
import { seedDefaultBoard } from './repositories/defaultBoard';
import * as diffs from './repositories/executionDiffs';
import * as outputs from './repositories/outputs';
import * as panels from './repositories/panels';
import * as preferences from './repositories/preferences';
import * as projects from './repositories/projects';
import * as markers from './repositories/promptMarkers';
import * as summaries from './repositories/sessionSummaries';
import * as sessions from './repositories/sessions';
import { SessionTokenUsage } from './repositories/tokenUsage';
import { getTableStructure } from './shape';

export interface SchemaVersionStatus {
  /** What the file carried before this start touched it. */
  onDisk: number;
  /** What this program can bring a file to. */
  appMax: number;
  /** A newer release has written the file; the user decides whether to open it. */
  tooNew: boolean;
}

/**
 * The one connection that writes the application's database. The start constructs it, asks for the schema
 * version, and only then lets `initialize` touch the schema.
 */
export class DatabaseService {
  /** May be changed before the schema version is read. */
  migrationsDir = shippedFile('database/migrations');

  private readonly db: Database.Database;
  /**
   * Filled by the first reading and never renewed, so it still tells the number from before
   * `initialize` raised it.
   */
  private schemaVersion: SchemaVersionStatus | undefined;
  /**
   * Belongs to the service rather than to a call, so repeated readings of token usage reach the
   * same object.
   */
  private readonly tokenUsage = new SessionTokenUsage();

  constructor(
    path: string,
    private readonly logger: LoggerLike = console,
  ) {
    // The folder comes first, because opening a file for appending creates the file but no folder
    // above it.
    mkdirSync(dirname(path), OWNER_ONLY_FOLDER);
    closeSync(openSync(path, 'a', OWNER_ONLY_FILE)); // whoever creates it decides who may read it
    this.db = new Database(path);
    // SQLite keeps this switch per connection and not in the file, so another connection to the
    // same file has to set it for itself.
    this.db.pragma('foreign_keys = ON');
    // With a write-ahead log, readers go on while one connection writes; there is still only one
    // writer at a time.
    this.db.pragma('journal_mode = WAL');
    // In WAL mode this does not sync at every commit: a power cut may lose the latest commits but
    // does not corrupt the file.
    this.db.pragma('synchronous = NORMAL');
    // A statement that meets a lock tries for up to five seconds before it fails as busy.
    this.db.pragma('busy_timeout = 5000');
    // Must happen before the connection is handed out, so that no one gets hold of the plain
    // `transaction`.
    waitAtTheStart(this.db);
  }

  getDb(): Database.Database {
    return this.db;
  }

  /** Runs `work` at once, in one transaction. */
  transaction<Result>(work: () => Result): Result {
    // Commits when `work` returns and rolls back when it throws, passing the error on. `work` has
    // to be synchronous, as better-sqlite3 accepts no promise here. Inside another transaction it
    // becomes a savepoint.
    return this.db.transaction(work)();
  }

  close(): void {
    this.db.close();
  }

  readSchemaVersionStatus(): SchemaVersionStatus {
    if (!this.schemaVersion) {
      const onDisk = Number(this.db.pragma('user_version', { simple: true }));
      const appMax = this.computeAppMaxMigrationVersion();
      // With 60 on disk and 58 as the newest migration the file is too new; with 58 on both sides
      // it is not.
      this.schemaVersion = { onDisk, appMax, tooNew: onDisk > appMax };
    }
    return this.schemaVersion;
  }

  computeAppMaxMigrationVersion(): number {
    return newestMigrationNumber(this.migrationsDir);
  }

  /** Brings the file up to date, whatever release wrote it. Throws when it cannot, and the start ends there. */
  initialize(): void {
    // Comes first, because a folder set or a version written later would no longer count.
    const { onDisk, appMax } = this.readSchemaVersionStatus();
    this.initializeSchema();
    this.runMigrations();
    if (appMax > onDisk) this.db.pragma(`user_version = ${appMax}`);
    // Last, when no transaction is open any more: VACUUM cannot run inside one.
    this.maybeVacuumAfterBulkDelete();
  }

  initializeSchema(): void {
    // Cuts at every semicolon, so schema.sql must not have one inside a string, a comment or a
    // trigger body.
    const statements = readFileSync(shippedFile('database/schema.sql'), 'utf8').split(';');
    this.transaction(() => {
      // `prepare` takes exactly one statement and throws on an empty one, such as the blank rest
      // after the last semicolon. All of them run at every start, so they must tolerate tables
      // that exist already.
      for (const statement of statements) if (statement.trim()) this.db.prepare(statement).run();
    });
  }

  runMigrations(): void {
    // These steps run at every start, whatever the version number says, so on a file that is up to
    // date they must change nothing.
    addLaterBaseColumns(this.db);
    reconcileWorkflowRunsShape(this.db);
    runFileBasedMigrations(this.db, this.migrationsDir, this.logger);
    reconcileSessionsPluginsColumn(this.db);
    ensurePanelIndexes(this.db);
    ensureRemoteSyncTriggers(this.db);
  }

  maybeVacuumAfterBulkDelete(): void {
    // Needs both 64 MiB and a quarter of the file to be free: 80 MB free in a file of 400 MB are
    // left alone. A failure is logged and does not end the start.
    reclaimFreePages(this.db, this.logger);
  }

  getTableStructure = this.logging(getTableStructure);

  /**
   * These are fields with arrow functions, not methods of the prototype, so they still work when
   * taken off the service.
   */
  createProject = this.on(projects.createProject);
  updateProject = this.on(projects.updateProject);
  getProject = this.on(projects.getProject);
  getAllProjects = this.on(projects.getAllProjects);
  deleteProject = this.on(projects.deleteProject);
  reorderProjects = this.on(projects.reorderProjects);
  seedDefaultBoard = this.on(seedDefaultBoard);

  createSession = this.on(sessions.createSession);
  getSession = this.on(sessions.getSession);
  getAllSessions = this.on(sessions.getAllSessions);
  getQuickSessions = this.on(sessions.getQuickSessions);
  getAllSessionsIncludingArchived = this.on(sessions.getAllSessionsIncludingArchived);
  getActiveSessions = this.on(sessions.getActiveSessions);
  getMainRepoSession = this.on(sessions.getMainRepoSession);
  getSessionByWorktreePath = this.on(sessions.getSessionByWorktreePath);
  getSessionWorktreeRefs = this.on(sessions.getSessionWorktreeRefs);
  getRunWorktreeRefs = this.on(sessions.getRunWorktreeRefs);
  updateSession = this.on(sessions.updateSession);
  archiveSession = this.on(sessions.archiveSession);
  markSessionAsViewed = this.on(sessions.markSessionAsViewed);
  explainBusySessions = this.on(sessions.explainBusySessions);
  markSessionsAsStopped = this.on(sessions.markSessionsAsStopped);
  reorderSessions = this.on(sessions.reorderSessions);

  createPanel = this.on(panels.createPanel);
  createPanelAndSetActive = this.on(panels.createPanelAndSetActive);
  updatePanel = this.on(panels.updatePanel);
  markChatsAsStopped = this.on(panels.markChatsAsStopped);
  setActivePanel = this.on(panels.setActivePanel);
  deletePanel = this.on(panels.deletePanel);
  getPanel = this.on(panels.getPanel);
  getPanelsForSession = this.on(panels.getPanelsForSession);
  getAllPanels = this.on(panels.getAllPanels);
  getActivePanels = this.on(panels.getActivePanels);
  getActivePanel = this.on(panels.getActivePanel);
  getPanelSettings = this.logging(panels.getPanelSettings);
  updatePanelSettings = this.logging(panels.updatePanelSettings);

  addSessionOutput = this.on(outputs.addSessionOutput);
  addPanelOutput = this.on(outputs.addPanelOutput);
  getSessionOutputs = this.on(outputs.getSessionOutputs);
  /**
   * The same function as `getPanelOutputs` under a second name; a change to it reaches both.
   */
  getSessionOutputsForPanel = this.on(outputs.getPanelOutputs);
  getPanelOutputs = this.on(outputs.getPanelOutputs);
  countPanelOutputs = this.on(outputs.countPanelOutputs);
  getSessionOutputCounts = this.on(outputs.getSessionOutputCounts);
  getSessionTokenUsage = this.on((db, sessionId: string) => this.tokenUsage.read(db, sessionId));

  addConversationMessage = this.on(messages.addConversationMessage);
  addPanelConversationMessage = this.on(messages.addPanelConversationMessage);
  insertTranscriptConversationMessage = this.on(messages.insertTranscriptConversationMessage);
  getConversationMessages = this.on(messages.getConversationMessages);
  getConversationMessagesAfter = this.on(messages.getConversationMessagesAfter);
  getPanelConversationMessages = this.on(messages.getPanelConversationMessages);

  addPromptMarker = this.logging(markers.addPromptMarker);
  addPanelPromptMarker = this.logging(markers.addPanelPromptMarker);
  getPromptMarkers = this.on(markers.getPromptMarkers);
  getPanelPromptMarkers = this.on(markers.getPanelPromptMarkers);
  updatePromptMarkerCompletion = this.on(markers.updatePromptMarkerCompletion);
  updatePanelPromptMarkerCompletion = this.on(markers.updatePanelPromptMarkerCompletion);

  createExecutionDiff = this.on(diffs.createExecutionDiff);
  getExecutionDiffStats = this.on(diffs.getExecutionDiffStats);
  getNextExecutionSequence = this.on(diffs.getNextExecutionSequence);

  getSessionSummary = this.on(summaries.getSessionSummary);
  persistSessionSummaryResult = this.on(summaries.persistSessionSummaryResult);
  listSessionSummaryEntries = this.on(summaries.listSessionSummaryEntries);
  clearSessionAsk = this.on(summaries.clearSessionAsk);
  dismissSessionAsk = this.on(summaries.dismissSessionAsk);

  getUserPreference = this.on(preferences.getUserPreference);
  setUserPreference = this.on(preferences.setUserPreference);
  getUIState = this.on(preferences.getUIState);
  setUIState = this.on(preferences.setUIState);
  deleteUIState = this.on(preferences.deleteUIState);

  /** Makes a repository function a method on this connection. */
  private on<Args extends unknown[], Result>(work: (db: DatabaseLike, ...args: Args) => Result) {
    // Looks up `this.db` at the call, not here: the fields are set up before the constructor body
    // has opened the connection.
    return (...args: Args): Result => work(this.db, ...args);
  }

  private logging<Args extends unknown[], Result>(
    work: (db: DatabaseLike, logger: LoggerLike, ...args: Args) => Result,
  ) {
    // As `on`, for functions that expect the logger as their second argument; callers pass neither
    // of the two.
    return (...args: Args): Result => work(this.db, this.logger, ...args);
  }
}

/**
 * A transaction that has read already fails at once when another process is writing; only at its start can it wait.
 * So every one starts as if it wrote, whoever begins it on this connection.
 */
function waitAtTheStart(db: Database.Database): void {
  // Keeps the original function, which has to be called with the connection as its `this`.
  const { transaction } = db;
  type Begin = typeof transaction;
  // `immediate` is the variant that begins with BEGIN IMMEDIATE and so takes the write lock before
  // the first read. The price is that a transaction that only reads also waits for another writer.
  db.transaction = ((work) => transaction.call(db, work).immediate) as Begin;
}
