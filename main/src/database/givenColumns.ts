/**
 * The assignments for those of `columns` that `changes` holds; null clears a column, undefined leaves it alone.
 * Column names come from the list, never from the caller.
 */
export function givenColumns(columns: readonly string[], changes: object) {
  const given = Object.entries(changes).filter(
    ([column, value]) => value !== undefined && columns.includes(column),
  );
  return {
    assignments: given.map(([column]) => `${column} = ?`),
    values: given.map(([, value]) => (typeof value === 'boolean' ? Number(value) : value)),
  };
}
