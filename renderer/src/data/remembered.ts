import type { z } from 'zod';
import { Value } from './store';

/** A value that outlives the window. What does not fit the schema any more is forgotten. */
export function remembered<T>(key: string, schema: z.ZodType<T>, initial: T): Value<T> {
  const value = new Value(readStored(key, schema) ?? initial);
  value.subscribe(() => localStorage.setItem(key, JSON.stringify(value.get())));
  return value;
}

function readStored<T>(key: string, schema: z.ZodType<T>): T | undefined {
  const text = localStorage.getItem(key);
  if (!text) return undefined;
  try {
    return schema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined; // cut short, or somebody else's
  }
}
