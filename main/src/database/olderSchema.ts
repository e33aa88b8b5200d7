/**
 * What `read` answers, or undefined where the database is older than the table or column it asks for. Any other
 * failure is thrown: a locked or broken file must not pass for an empty one.
 */
export function readIfThere<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if (/no such (table|column)/i.test(String(error))) return undefined;
    throw error;
  }
}
