/** What was handed to a console method, as one text. */
export function formatConsoleArgs(args: readonly unknown[]): string {
  return args.map(formatArgument).join(' ');
}

function formatArgument(value: unknown): string {
  if (value instanceof Error) return `Error: ${value.message}\nStack: ${value.stack}`;
  if (typeof value !== 'object' || value === null) return String(value);
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    return `[Object with circular structure: ${value.constructor?.name ?? 'Object'}]`;
  }
}
