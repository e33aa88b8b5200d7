import type { ITheme } from '@xterm/xterm';

/** The sixteen colours of terminals in our inks. What they print in red is not the person's business: it is brown. */
const TOKENS = {
  background: 'sheet',
  foreground: 'ink',
  cursor: 'ink',
  cursorAccent: 'sheet',
  selectionBackground: 'blue-wash',
  black: 'ink',
  red: 'del',
  green: 'green',
  yellow: 'ochre',
  blue: 'blue',
  magenta: 'syn-fn',
  cyan: 'codex',
  white: 'ink-2',
  brightBlack: 'ink-3',
  brightRed: 'del',
  brightGreen: 'green',
  brightYellow: 'ochre',
  brightBlue: 'blue',
  brightMagenta: 'syn-fn',
  brightCyan: 'codex',
  brightWhite: 'ink',
} as const satisfies Partial<Record<keyof ITheme, string>>;

export function terminalTheme(): ITheme {
  const styles = getComputedStyle(document.body);
  return Object.fromEntries(
    Object.entries(TOKENS).map(([name, token]) => [name, styles.getPropertyValue(`--${token}`).trim()]),
  );
}
