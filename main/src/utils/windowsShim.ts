/** Package managers on Windows install a command script, a shim, in place of a command-line tool. */
import { cmdCommandLine, cmdExeInvocation, type WindowsInvocation } from './windowsCommandLine';

const SHIM_ENDING = /\.(cmd|bat)$/i;

export function isWindowsShellShim(path: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === 'win32' && SHIM_ENDING.test(path);
}

/** Where the real program would stand beside a shim; null for anything else. It may not exist. */
export function siblingNativeExecutable(path: string): string | null {
  return SHIM_ENDING.test(path) ? path.replace(SHIM_ENDING, '.exe') : null;
}

/** How to ask the tool behind a shim for its version. Try them in order until one works. */
export function planWindowsShimVersionProbes(shimPath: string): WindowsInvocation[] {
  const native = siblingNativeExecutable(shimPath);
  const throughShim = cmdExeInvocation(cmdCommandLine([shimPath, '--version']));
  if (!native) return [throughShim];
  return [{ command: native, args: ['--version'], windowsVerbatimArguments: false }, throughShim];
}

/** How to start a tool that a package manager may have installed. */
export function toolInvocation(executable: string, args: string[]): WindowsInvocation {
  return isWindowsShellShim(executable)
    ? cmdExeInvocation(cmdCommandLine([executable, ...args]))
    : { command: executable, args, windowsVerbatimArguments: false };
}
