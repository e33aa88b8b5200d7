/** Two letters for a person of whom a tracker knows a name, a short name or an address. */
export function deriveInitials(name: string): string {
  const [first, second] = (name.split(/[<>@]/, 1)[0] ?? '').split(/[\s._-]+/).filter(Boolean);
  if (first === undefined) return name.slice(0, 2).toUpperCase();
  return (second === undefined ? first.slice(0, 2) : letterOf(first) + letterOf(second)).toUpperCase();
}

function letterOf(word: string): string {
  return word.slice(0, 1);
}
