/**
 * Why a turn of Claude has failed. Its last words stand in `result`, and need not speak of that; where they are all
 * there is, they do.
 */
export function reasonOfFailure(result: string | undefined, errors: readonly string[] = []): string {
  const reasons = errors.filter((error) => error && !error.startsWith('[ede_diagnostic]'));
  return reasons.join('\n') || result || errors.join('\n');
}
