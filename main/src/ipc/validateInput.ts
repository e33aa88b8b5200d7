import type { ZodType } from 'zod';

export type ValidatedInput<Value> = { ok: true; value: Value } | { ok: false; error: string };

/** Checks a request's arguments. The error names the channel and the first field that is wrong. */
export function validateInput<Value>(
  schema: ZodType<Value>,
  args: unknown,
  channel: string,
): ValidatedInput<Value> {
  const parsed = schema.safeParse(args);
  if (parsed.success) return { ok: true, value: parsed.data };

  let issue = parsed.error.issues[0];
  if (issue?.path.length === 0) {
    // Not an object at all: name the first field that an object would need.
    const missing = schema.safeParse({}).error?.issues[0];
    if (missing && missing.path.length > 0) issue = missing;
  }
  const field = issue?.path.join('.') || '<root>';
  const message = (issue?.message ?? 'invalid').replace(/^invalid input: /i, '').toLowerCase();
  return { ok: false, error: `${channel}: ${field} ${message}` };
}
