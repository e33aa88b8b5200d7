import type { Column } from './board';

export type Direction = 'up' | 'down' | 'left' | 'right';

/** The card that one comes to from the open one; without one, the first of all. */
export function cardBeside(
  columns: readonly Column[],
  openId: string | undefined,
  direction: Direction,
): string | undefined {
  const filled = columns.map(({ cards }) => cards).filter((cards) => cards.length > 0);
  const column = filled.findIndex((cards) => cards.some(({ id }) => id === openId));
  const row = filled[column]?.findIndex(({ id }) => id === openId) ?? -1;
  if (row < 0) return filled[0]?.[0]?.id;
  if (direction === 'up' || direction === 'down')
    return filled[column]?.[direction === 'up' ? row - 1 : row + 1]?.id;
  const beside = filled[direction === 'left' ? column - 1 : column + 1];
  return beside?.[Math.min(row, beside.length - 1)]?.id;
}
