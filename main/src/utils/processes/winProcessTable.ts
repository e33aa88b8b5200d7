/** Prints the process table of Windows in the lines that `ps` prints elsewhere, so that one parser reads both. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { powerShellArgs, systemPowerShell } from '../powerShell';

const run = promisify(execFile);

export const WINDOWS_QUERY_LIMITS = { timeout: 15_000, maxBuffer: 64 * 1024 * 1024, windowsHide: true };

/** Each column as it stands in a PowerShell text; `$p` is one process as the system describes it. */
const COLUMNS = {
  pid: '$($p.ProcessId)',
  ppid: '$($p.ParentProcessId)',
  // Like `ps`: the share of one processor over the whole life of the process.
  cpu: "$(if ($age) { Format-Share (($p.KernelModeTime + $p.UserModeTime) / 1e7) $age.TotalSeconds } else { '-' })",
  mem: '$(Format-Share $p.WorkingSetSize $memory)',
  etime: "$(if ($age) { Format-Age $age } else { '-' })",
  // One process is one line, and the system's own processes have no command line.
  command: "$((@($p.CommandLine, $p.Name) -ne $null)[0] -replace '[\\r\\n]+', ' ')",
};

type Column = keyof typeof COLUMNS;

const SHAPES = {
  'pid-command': ['pid', 'command'],
  'pid-ppid': ['pid', 'ppid'],
  'pid-ppid-command': ['pid', 'ppid', 'command'],
  'pid-ppid-etime-command': ['pid', 'ppid', 'etime', 'command'],
  'pid-ppid-cpu-mem-etime-command': ['pid', 'ppid', 'cpu', 'mem', 'etime', 'command'],
} satisfies Record<string, Column[]>;

export type WindowsTableShape = keyof typeof SHAPES;

/** Rejects when the query fails, as a failed `ps` does. */
export async function execWindowsProcessTable(shape: WindowsTableShape): Promise<string> {
  const { command, args } = windowsProcessTableCommand(shape);
  const { stdout } = await run(command, args, { ...WINDOWS_QUERY_LIMITS, encoding: 'utf8' });
  return stdout;
}

export function windowsProcessTableCommand(shape: WindowsTableShape): { command: string; args: string[] } {
  return { command: systemPowerShell(), args: powerShellArgs(windowsProcessTableQuery(shape)) };
}

function windowsProcessTableQuery(shape: WindowsTableShape): string {
  const line = SHAPES[shape].map((column) => COLUMNS[column]).join(' ');
  return `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$plain = [Globalization.CultureInfo]::InvariantCulture
function Format-Share($part, $whole) {
  if ($whole -gt 0) { (100 * $part / $whole).ToString('0.0', $plain) } else { '-' }
}
function Format-Age($age) {
  $time = '{0:00}:{1:00}' -f $age.Minutes, $age.Seconds
  if ($age.Days -gt 0) { '{0}-{1:00}:{2}' -f $age.Days, $age.Hours, $time }
  elseif ($age.Hours -gt 0) { '{0:00}:{1}' -f $age.Hours, $time }
  else { $time }
}
$now = Get-Date
$memory = (Get-CimInstance Win32_ComputerSystem).TotalPhysicalMemory
$lines = foreach ($p in Get-CimInstance Win32_Process) {
  $age = if ($p.CreationDate -and $p.CreationDate -le $now) { $now - $p.CreationDate }
  "${line}"
}
$output = New-Object IO.StreamWriter ([Console]::OpenStandardOutput()), (New-Object Text.UTF8Encoding $false)
$output.Write(($lines -join "\`n") + "\`n")
$output.Flush()
`;
}
