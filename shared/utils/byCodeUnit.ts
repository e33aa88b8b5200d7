/** Orders texts the same on every computer, whatever its language. */
export function byCodeUnit(one: string, other: string): -1 | 0 | 1 {
  return one < other ? -1 : one > other ? 1 : 0;
}
