/** The stages of the boards, and who may put an entity where. */
import {
  type BoardStage,
  ORCHESTRATOR_ACTOR,
  STAGE_POSITIONS,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { EntityRow } from './entityTable';

/**
 * SQLite has no booleans, so the flags come as 0 or 1 until toStage converts them.
 */
interface StageRow extends Omit<BoardStage, 'is_terminal' | 'hidden_by_default'> {
  is_terminal: 0 | 1;
  hidden_by_default: 0 | 1;
}

const byId = statement<[id: string], StageRow>('SELECT * FROM board_stages WHERE id = ?');

const byPosition = statement<[boardId: string, position: number], StageRow>(
  'SELECT * FROM board_stages WHERE board_id = ? AND position = ?',
);

/**
 * Only the default board of the project counts, so stages of its other boards are not in the list.
 */
const ofProject = statement<[projectId: number], StageRow>(`
  SELECT board_stages.* FROM board_stages JOIN boards ON boards.id = board_stages.board_id
  WHERE boards.project_id = ? AND boards.is_default = 1
  ORDER BY board_stages.position`);

const defaultBoard = statement<[projectId: number], { id: string }>(
  'SELECT id FROM boards WHERE project_id = ? AND is_default = 1',
);

/**
 * An unknown id gives null, not an error.
 */
export function findStage(db: DatabaseLike, stageId: string): BoardStage | null {
  return toStage(byId(db).get(stageId));
}

export function stageAt(db: DatabaseLike, boardId: string, position: number): BoardStage | null {
  return toStage(byPosition(db).get(boardId, position));
}

/** Where a task belongs once no run works on it any more. */
export function stageToReturnTo(
  db: DatabaseLike,
  { board_id, entry_stage_id }: Pick<EntityRow, 'board_id' | 'entry_stage_id'>,
): BoardStage | null {
  // An entry stage that is gone or lies on another board does not match `board_id`, and the task
  // goes to "ready for development" of its own board. The same happens when no entry stage was
  // captured.
  const entry = entry_stage_id ? findStage(db, entry_stage_id) : null;
  return entry?.board_id === board_id ? entry : stageAt(db, board_id, STAGE_POSITIONS.readyForDevelopment);
}

/** In the order of the board. */
export function selectBoardStages(db: DatabaseLike, projectId: number): BoardStage[] {
  return ofProject(db)
    .all(projectId)
    .map((row) => toStage(row)!);
}

/**
 * Throws where the other lookups give null, so a caller can use the id without a check.
 */
export function defaultBoardId(db: DatabaseLike, projectId: number): string {
  const board = defaultBoard(db).get(projectId);
  if (!board) throw new Error(`Project ${projectId} has no board.`);
  return board.id;
}

/** The stage, when `actor` may put an entity of this board there. */
export function requireWritableStage(
  db: DatabaseLike,
  boardId: string,
  stageId: string,
  actor: string,
): BoardStage {
  // A stage that does not exist gives undefined here and is refused just like one of another
  // board.
  const stage = findStage(db, stageId);
  if (stage?.board_id !== boardId)
    throw new TaskChangeError('forbidden_stage', `stage ${stageId} is not on board ${boardId}`);
  // Derived stages are left to the orchestrator, because a recompute would undo what others put
  // there.
  if (stage.write_policy === 'derived' && actor !== ORCHESTRATOR_ACTOR)
    throw new TaskChangeError('forbidden_stage', `"${stage.label}" follows from the runs of a task`);
  return stage;
}

/**
 * Takes undefined, which a lookup without a match returns, so that the callers need no check of
 * their own.
 */
function toStage(row: StageRow | undefined): BoardStage | null {
  if (!row) return null;
  return { ...row, is_terminal: row.is_terminal === 1, hidden_by_default: row.hidden_by_default === 1 };
}
