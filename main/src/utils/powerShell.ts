import { win32 } from 'node:path';

/** A program of Windows itself, found without the PATH. */
export function windowsSystemFile(path: string): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path);
}

/** The PowerShell that every Windows has. */
export function systemPowerShell(): string {
  return windowsSystemFile('WindowsPowerShell\\v1.0\\powershell.exe');
}

/** The arguments that run `script`. Encoded, it arrives as it is, whatever quotes and paths it holds. */
export function powerShellArgs(script: string): string[] {
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  // A script that asks for input fails instead of waiting for an answer.
  return ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
}

/** PowerShell ends a single-quoted text at typographic quotes too, so each of them is doubled. */
export function quoteForPowerShell(text: string): string {
  return `'${text.replace(/['\u2018\u2019\u201a\u201b]/g, '$&$&')}'`;
}
