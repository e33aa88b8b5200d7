import { parsedJson } from './parsedJson';

/** The texts of a list in a JSON column; nothing when the column holds anything else. */
export function parseStringArrayColumn(json: string | null | undefined): string[] | undefined {
  const value = parsedJson(json);
  return Array.isArray(value) ? value.filter((member) => typeof member === 'string') : undefined;
}
