/** The ports that the screen "Machines" shows as open or closed. */

export const DEFAULT_SYSTEM_WATCHED_PORTS: readonly number[] = [3000, 5173, 8000, 8080];
export const MAX_SYSTEM_WATCHED_PORTS = 32;

export function isValidPort(port: number): boolean {
  return Number.isInteger(port) && port >= 1 && port <= 65_535;
}

/** Null for a stored value that is no list of ports. */
export function normalizeSystemWatchedPorts(value: unknown): number[] | null {
  if (!Array.isArray(value) || value.length > MAX_SYSTEM_WATCHED_PORTS) return null;
  return value.every((port) => typeof port === 'number' && isValidPort(port)) ? [...new Set(value)] : null;
}

/** Ports as somebody typed them, with commas or blanks between. `invalid` keeps the rest as it was typed. */
export function parseSystemWatchedPortsText(text: string): { ports: number[]; invalid: string[] } {
  const words = text.split(/[\s,]+/).filter(Boolean);
  const isPort = (word: string) => /^\d+$/.test(word) && isValidPort(Number(word));
  return {
    ports: [...new Set(words.filter(isPort).map(Number))],
    invalid: words.filter((word) => !isPort(word)),
  };
}
