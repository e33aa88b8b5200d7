/** What databases of the predecessor program need before and during the numbered migrations. */
import { randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../shared/types/seams';
import { hasColumn } from './shape';

/** The base tables gained these columns over time, so an old file may lack any of them. */
const LATER_COLUMNS: Record<string, Record<string, string>> = {
  projects: {
    build_script: 'TEXT',
    default_permission_mode: 'TEXT',
    open_ide_command: 'TEXT',
    worktree_folder: 'TEXT',
    display_order: 'INTEGER',
  },
  folders: {
    parent_folder_id: 'TEXT REFERENCES folders(id) ON DELETE CASCADE',
    display_order: 'INTEGER NOT NULL DEFAULT 0',
  },
  sessions: {
    status_message: 'TEXT',
    project_id: 'INTEGER REFERENCES projects(id) ON DELETE CASCADE',
    folder_id: 'TEXT REFERENCES folders(id) ON DELETE SET NULL',
    permission_mode: 'TEXT',
    is_main_repo: 'BOOLEAN DEFAULT 0',
    archived: 'BOOLEAN DEFAULT 0',
    is_favorite: 'BOOLEAN DEFAULT 0',
    display_order: 'INTEGER',
    tool_type: 'TEXT',
    base_commit: 'TEXT',
    base_branch: 'TEXT',
    claude_session_id: 'TEXT',
    skip_continue_next: 'BOOLEAN',
    exit_code: 'INTEGER',
    last_viewed_at: 'DATETIME',
  },
  prompt_markers: { output_line: 'INTEGER', completion_timestamp: 'DATETIME' },
  execution_diffs: { before_commit_hash: 'TEXT', after_commit_hash: 'TEXT', commit_message: 'TEXT' },
};

export function addLaterBaseColumns(db: DatabaseLike): void {
  db.transaction(() => {
    for (const [table, columns] of Object.entries(LATER_COLUMNS)) {
      for (const [column, declaration] of Object.entries(columns)) {
        if (hasColumn(db, table, column)) continue;
        db.prepare(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`).run();
      }
    }
    // Not in schema.sql, which runs while an old table may still lack the column.
    db.prepare('CREATE INDEX IF NOT EXISTS idx_sessions_project_id ON sessions(project_id)').run();
  })();
}

const CHAT_TABLES = ['session_outputs', 'conversation_messages', 'prompt_markers', 'execution_diffs'];

/**
 * A session of the predecessor was one single chat. Each gets a panel that holds what the chat left behind.
 * Only a database without any panel is one of the predecessor.
 */
export function moveChatsIntoPanels(db: DatabaseLike): void {
  if (db.prepare('SELECT 1 FROM tool_panels LIMIT 1').get()) return;
  const chats = db
    .prepare<[], { id: string; claude_session_id: string }>(
      'SELECT id, claude_session_id FROM sessions WHERE claude_session_id IS NOT NULL',
    )
    .all();
  for (const chat of chats) {
    const panelId = randomUUID();
    const now = new Date().toISOString();
    const state = { isActive: true, hasBeenViewed: false, customState: {} };
    const metadata = {
      createdAt: now,
      lastActiveAt: now,
      position: 0,
      claudeResumeId: chat.claude_session_id,
    };
    db.prepare(
      "INSERT INTO tool_panels (id, session_id, type, title, state, metadata) VALUES (?, ?, 'claude', 'Chat', ?, ?)",
    ).run(panelId, chat.id, JSON.stringify(state), JSON.stringify(metadata));
    for (const table of CHAT_TABLES) {
      db.prepare(`UPDATE ${table} SET panel_id = ? WHERE session_id = ?`).run(panelId, chat.id);
    }
    db.prepare('UPDATE sessions SET active_panel_id = ? WHERE id = ?').run(panelId, chat.id);
  }
  if (chats.length > 0) {
    db.prepare(
      "INSERT OR IGNORE INTO user_preferences (key, value) VALUES ('claude_panels_migrated', 'true')",
    ).run();
  }
}
