import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

const LAST_OUTPUT = 'SELECT MAX(id) FROM session_outputs WHERE panel_id';

const keep = statement<[text: string, panelId: string]>(`
  INSERT OR REPLACE INTO unfinished_texts (panel_id, text, after_output)
  SELECT id, ?, (${LAST_OUTPUT} = tool_panels.id) FROM tool_panels WHERE id = ?`);

const list = statement<[], UnfinishedText>(`
  SELECT panel_id AS panelId, text FROM unfinished_texts AS kept
  WHERE after_output IS (${LAST_OUTPUT} = kept.panel_id)`);

const forget = statement<[]>('DELETE FROM unfinished_texts');

export interface UnfinishedText {
  panelId: string;
  text: string;
}

/** In place of what was kept for the chat before. Output that comes later makes it void. A closed chat keeps nothing. */
export function keepUnfinishedText(db: DatabaseLike, { panelId, text }: UnfinishedText): void {
  keep(db).run(text, panelId);
}

/** Those that nothing has followed, and only once. */
export function takeUnfinishedTexts(db: DatabaseLike): UnfinishedText[] {
  const texts = list(db).all();
  if (texts.length > 0) forget(db).run();
  return texts;
}
