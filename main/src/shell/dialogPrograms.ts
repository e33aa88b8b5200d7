/** Native dialogs for choosing files and folders, through what each system brings along. */
import { execFile } from 'node:child_process';
import { findOnPath } from '../utils/executables';
import type { OpenDialogAnswer, OpenDialogOptions } from './desktop';

interface DialogProgram {
  command: string;
  /**
   * Handed over without a shell, so spaces and quotes in a title or path need no escaping.
   */
  args: string[];
  /**
   * Added to this process's own environment, and wins over it where names are equal.
   */
  env?: Record<string, string>;
}

/** Null where the system has no dialog program. */
export async function askDialogProgram(options: OpenDialogOptions): Promise<OpenDialogAnswer | null> {
  const program = dialogProgram(options);
  if (!program) return null;
  // Never rejects: the exit status is ignored and only the output counts, so a program that prints
  // nothing ends up as canceled.
  const output = await new Promise<string>((resolve) => {
    // `env` replaces the whole environment of the child, so ours has to be spread in first.
    const env = { ...process.env, ...program.env };
    // Every one of them reports a cancelled dialog as a failure without output.
    execFile(program.command, program.args, { env }, (_, stdout) => resolve(stdout));
  });
  // One path per line. "/a\n/b\n" splits into "/a", "/b" and an empty text, which the filter
  // drops.
  const filePaths = output.split(/\r?\n/).filter(Boolean);
  return { canceled: filePaths.length === 0, filePaths };
}

function dialogProgram(options: OpenDialogOptions): DialogProgram | null {
  if (process.platform === 'darwin') return appleScript(options);
  if (process.platform === 'win32') return powerShell(options);
  // On other systems zenity is preferred to kdialog. With neither, null lets the caller draw its
  // own dialog.
  const searchPath = process.env.PATH ?? '';
  const zenity = findOnPath('zenity', searchPath);
  if (zenity) return { command: zenity, args: zenityArgs(options) };
  const kdialog = findOnPath('kdialog', searchPath);
  return kdialog ? { command: kdialog, args: kdialogArgs(options) } : null;
}

function wants(options: OpenDialogOptions) {
  const properties = options.properties ?? [];
  return {
    folder: properties.includes('openDirectory'),
    several: properties.includes('multiSelections'),
  };
}

function zenityArgs(options: OpenDialogOptions): string[] {
  const { folder, several } = wants(options);
  // The newline separator gives the one path per line that `askDialogProgram` splits on. The slash
  // after the default path, "/work" to "/work/", makes zenity start inside that folder.
  return [
    '--file-selection',
    ...(folder ? ['--directory'] : []),
    ...(several ? ['--multiple', '--separator=\n'] : []),
    ...(options.title ? [`--title=${options.title}`] : []),
    ...(options.defaultPath ? [`--filename=${options.defaultPath}/`] : []),
  ];
}

function kdialogArgs(options: OpenDialogOptions): string[] {
  const { folder, several } = wants(options);
  // The starting folder is the argument of the mode before it, so these two stay together and "."
  // fills in when no path is given.
  return [
    ...(options.title ? ['--title', options.title] : []),
    ...(several ? ['--multiple', '--separate-output'] : []),
    folder ? '--getexistingdirectory' : '--getopenfilename',
    options.defaultPath ?? '.',
  ];
}

/** Texts travel as arguments, never inside the script. */
function appleScript(options: OpenDialogOptions): DialogProgram {
  const { folder, several } = wants(options);
  const choose = `choose ${folder ? 'folder' : 'file'} with prompt (item 1 of argv)`;
  // `as list` lets the loop take a single choice as well as several, and each path ends with a
  // linefeed.
  const script = [
    'on run argv',
    `set chosen to ${choose}${several ? ' with multiple selections allowed' : ''}`,
    'set paths to ""',
    'repeat with one in (chosen as list)',
    'set paths to paths & POSIX path of one & linefeed',
    'end repeat',
    'return paths',
    'end run',
  ];
  // Each script line gets its own `-e`. What follows them, the title, arrives as `argv`.
  return {
    command: 'osascript',
    args: [
      ...script.flatMap((line) => ['-e', line]),
      options.title ?? (folder ? 'Choose a folder' : 'Choose a file'),
    ],
  };
}

function powerShell(options: OpenDialogOptions): DialogProgram {
  const { folder, several } = wants(options);
  // The title is read from the environment, so it is never parsed as PowerShell. `$${several}`
  // becomes `$true` or `$false`.
  const script = folder
    ? '$d = New-Object System.Windows.Forms.FolderBrowserDialog; $d.Description = $env:HALVORAN_DIALOG_TITLE; ' +
      'if ($d.ShowDialog() -eq "OK") { $d.SelectedPath }'
    : '$d = New-Object System.Windows.Forms.OpenFileDialog; $d.Title = $env:HALVORAN_DIALOG_TITLE; ' +
      `$d.Multiselect = $${several}; if ($d.ShowDialog() -eq "OK") { $d.FileNames }`;
  // Node decodes the output as UTF-8, so PowerShell has to write it that way for paths beyond
  // ASCII.
  const setUp =
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Add-Type -AssemblyName System.Windows.Forms; ';
  return {
    command: 'powershell.exe',
    args: ['-NoProfile', '-STA', '-Command', setUp + script],
    env: { HALVORAN_DIALOG_TITLE: options.title ?? '' },
  };
}
