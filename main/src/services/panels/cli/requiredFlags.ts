/** What keeps an agent in its bounds belongs on every command line, whoever builds it. `builder` is named to people. */
export function assertRequiredFlags(
  args: readonly string[],
  required: readonly string[],
  builder: string,
  reason: string,
): void {
  const missing = required.filter((flag) => !args.includes(flag));
  if (missing.length === 0) return;
  throw new Error(
    `${builder} dropped required flag(s) ${missing.join(', ')}. ${reason} — a refactor must not silently ship without them.`,
  );
}
