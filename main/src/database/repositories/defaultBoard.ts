/*
 * Creates a project's default board with its stages from a fixed list. The ids are built from the
 * project id, so a repeated call meets the same keys and its inserts are ignored. The board row
 * goes in before the stages that name it, and one transaction holds them all: an error on the way
 * leaves neither a board nor a part of its stages.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

interface Stage {
  position: number;
  label: string;
  color: string;
  hint: string;
  writePolicy: 'asserted' | 'derived';
  /**
   * SQLite has no boolean type, so both flags are written as 0 or 1.
   */
  isTerminal: 0 | 1;
  isHiddenByDefault: 0 | 1;
}

/** Equal to what the migrations leave on the boards of older projects, with the gaps in the positions. */
const STAGES: readonly Stage[] = [
  {
    position: 1,
    label: 'Idea',
    color: 'oklch(0.58 0.15 262)',
    hint: 'Raw input captured',
    writePolicy: 'asserted',
    isTerminal: 0,
    isHiddenByDefault: 0,
  },
  {
    position: 6,
    label: 'Ready for development',
    color: 'oklch(0.64 0.15 28)',
    hint: 'Approved · queued',
    writePolicy: 'asserted',
    isTerminal: 0,
    isHiddenByDefault: 0,
  },
  {
    position: 7,
    label: 'In development',
    color: 'oklch(0.63 0.16 45)',
    hint: 'Pulled into a live session',
    writePolicy: 'derived',
    isTerminal: 0,
    isHiddenByDefault: 0,
  },
  {
    position: 9,
    label: 'Done',
    color: 'oklch(0.56 0.13 152)',
    hint: 'Merged & archived',
    writePolicy: 'asserted',
    isTerminal: 1,
    isHiddenByDefault: 0,
  },
  {
    position: 10,
    label: "Won't do",
    color: 'oklch(0.55 0.02 30)',
    hint: 'Decided not to pursue',
    writePolicy: 'asserted',
    isTerminal: 1,
    isHiddenByDefault: 1,
  },
];

const insertBoard = statement<[id: string, projectId: number]>(`
  INSERT OR IGNORE INTO boards (id, project_id, name, kind, is_default)
  VALUES (?, ?, 'Default board', 'default', 1)`);

/**
 * A stage that is stored already keeps its label, colour and hint, so an edit to the list does not
 * reach it.
 */
const insertStage = statement<[{ id: string; boardId: string } & Stage]>(`
  INSERT OR IGNORE INTO board_stages (
    id, board_id, position, label, color_oklch, hint, write_policy, is_terminal, hidden_by_default
  )
  VALUES (@id, @boardId, @position, @label, @color, @hint, @writePolicy, @isTerminal, @isHiddenByDefault)`);

/** Backlog items point at these ids. Does nothing when the board stands already. */
export function seedDefaultBoard(db: DatabaseLike, projectId: number): void {
  // Project 7 gets `board-7-default` and stages from `stage-board-7-default-1` to
  // `stage-board-7-default-10`. The position is part of a stage's id, so a changed position makes
  // another id.
  const boardId = `board-${projectId}-default`;
  db.transaction(() => {
    insertBoard(db).run(boardId, projectId);
    for (const stage of STAGES) {
      insertStage(db).run({ ...stage, id: `stage-${boardId}-${stage.position}`, boardId });
    }
  })();
}
