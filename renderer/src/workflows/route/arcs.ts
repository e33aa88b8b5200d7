/** A way back along a row of steps. */
interface Arc {
  from: number;
  to: number;
  /** How far out it runs, so that no two lie on each other: 1 is the nearest. */
  depth: number;
}

/** One arc for each step that leads back to an earlier one; to try the same step again needs none. */
export function arcsOf(steps: readonly { id: string; loopback?: string }[]): Arc[] {
  const arcs: Arc[] = [];
  const loops = steps
    .map(({ loopback }, from) => ({ from, to: steps.findIndex(({ id }) => id === loopback) }))
    .filter(({ from, to }) => to >= 0 && to < from)
    .toSorted((one, other) => one.from - one.to - (other.from - other.to));
  for (const { from, to } of loops) {
    const crossed = arcs.filter((arc) => arc.from > to && arc.to < from);
    arcs.push({ from, to, depth: 1 + Math.max(0, ...crossed.map(({ depth }) => depth)) });
  }
  return arcs;
}
