/**
 * For a mistake of ours that shows in one record. It throws while we develop and under test; whatever is built
 * counts as shipped, and there it is only logged, because one record must not take the application down.
 */
export function failWhileDeveloping(failure: Error): void {
  if (import.meta.env?.DEV === true) throw failure;
  console.error(failure.message);
}
