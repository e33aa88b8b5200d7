/*
 * Finds the Codex executable that the npm packages bring for this platform, and refuses an
 * installation that does not match the expected version and layout. The look-up goes from platform
 * and architecture to a target, from there to the platform's package, and then through its
 * manifest, its executable and its tools folder; the first thing that is wrong is thrown. What it
 * asks of the computer can be replaced by the caller. A separate function puts the tools folder on
 * the PATH of an environment, which it copies and does not change.
 */
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { CODEX_EXECUTABLE_VERSION } from '../../../../../shared/agents/toolVersions';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { errorMessage } from '../../../utils/errorMessage';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { findExecutableInPath } from '../../../utils/shellPath';

export { CODEX_EXECUTABLE_VERSION };

const MAIN_PACKAGE = '@openai/codex';
const PATH_FOLDER = 'codex-path';

export interface CodexExecutable {
  executablePath: string;
  /** Holds the tools that Codex brings along; belongs first on the PATH of its process. */
  pathDir: string;
  version: string;
  target: string;
}

/** An installation that this program cannot speak with. */
export class CodexVersionError extends Error {
  override readonly name = 'CodexVersionError';

  /**
   * `version` is the one that was found, not the one that is wanted, so that a caller can show it.
   */
  constructor(
    message: string,
    readonly version: string,
  ) {
    super(message);
  }
}

/** What the look-up asks of the computer. */
export interface CodexExecutableSources {
  platform?: string;
  arch?: string;
  /** Finds the manifest of an installed package, if asked so from the package with the manifest `from`. */
  resolvePackageJson?: (name: string, from?: string) => string;
  fileSystem?: {
    readText: (path: string) => string;
    stat: (path: string) => { isFile(): boolean; isDirectory(): boolean };
    assertExecutable: (path: string) => void;
  };
}

/**
 * The keys join Node's names for platform and architecture. The values name the folder below
 * `vendor` and must also equal the `target` in the manifest.
 */
const TARGETS: Record<string, string> = {
  'darwin-arm64': 'aarch64-apple-darwin',
  'darwin-x64': 'x86_64-apple-darwin',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'linux-x64': 'x86_64-unknown-linux-musl',
  'win32-arm64': 'aarch64-pc-windows-msvc',
  'win32-x64': 'x86_64-pc-windows-msvc',
};

const realFileSystem: Required<CodexExecutableSources>['fileSystem'] = {
  readText: (path) => readFileSync(path, 'utf8'),
  stat: statSync,
  // On Windows Node cannot tell whether a file may be executed, so there this only checks that it
  // exists.
  assertExecutable: (path) => accessSync(path, constants.X_OK),
};

/** Looks anew each time, since the user may install it meanwhile. Throws what is wrong with the installation. */
export function resolveCodexExecutablePath({
  platform = process.platform,
  arch = process.arch,
  resolvePackageJson = findPackageJson,
  fileSystem = realFileSystem,
}: CodexExecutableSources = {}): CodexExecutable {
  const target = TARGETS[`${platform}-${arch}`];
  if (!target) throw new Error(`Codex has no build for ${platform} on ${arch}`);
  const entrypoint = platform === 'win32' ? 'bin/codex.exe' : 'bin/codex';
  const packageFolder = findPlatformPackage(`${MAIN_PACKAGE}-${platform}-${arch}`, resolvePackageJson);
  const folder = join(packageFolder, 'vendor', target);
  // The fields are compared in this order. If both layout and version differ, the layout is
  // reported, as a plain error and not as a CodexVersionError.
  const expected = {
    layoutVersion: 1,
    version: CODEX_EXECUTABLE_VERSION,
    target,
    entrypoint,
    pathDir: PATH_FOLDER,
  };
  // Comes before the checks of the files, so that another release is reported by its version and
  // not as a missing file.
  assertManifest(join(folder, 'codex-package.json'), expected, fileSystem);
  const executablePath = join(folder, entrypoint);
  const pathDir = join(folder, PATH_FOLDER);
  assertExecutableFile(executablePath, fileSystem);
  assertSearchableFolder(pathDir, fileSystem);
  return { executablePath, pathDir, version: CODEX_EXECUTABLE_VERSION, target };
}

export function prependCodexPathToEnvironment(
  environment: Readonly<Record<string, string>>,
  pathDir: string,
  platform: string = process.platform,
): Record<string, string> {
  // Windows usually spells it `Path`. The name that is there is used again, since a second key in
  // another spelling would leave two competing values.
  const name = Object.keys(environment).find((key) => key.toLowerCase() === 'path') ?? 'PATH';
  const separator = platform === 'win32' ? ';' : ':';
  const before = environment[name];
  // Without an earlier value no separator is added: on Unix an empty entry in the PATH means the
  // current folder.
  return { ...environment, [name]: before ? `${pathDir}${separator}${before}` : pathDir };
}

function findPlatformPackage(
  name: string,
  resolvePackageJson: Required<CodexExecutableSources>['resolvePackageJson'],
): string {
  try {
    // The builds are optional companions of the main package, so they may lie below it or beside it.
    return dirname(resolvePackageJson(name, resolvePackageJson(MAIN_PACKAGE)));
  } catch (cause) {
    // Covers both look-ups, that of the main package, which runs first, and that of the build; the
    // cause tells which one failed.
    const message = `Cannot resolve Codex native package ${name} through ${MAIN_PACKAGE}`;
    throw new Error(`${message}: ${errorMessage(cause)}`, { cause });
  }
}

/** Beside this program, then where its settings offer to install it, then the user's own. */
function findPackageJson(name: string, from?: string): string {
  // With `from` there is just one place to look. The build is therefore sought only from the main
  // package that was found first, and never mixed with one from another installation.
  for (const origin of from ? [from] : likelyOrigins()) {
    try {
      // Node searches the `node_modules` folders upwards from the origin. The origin itself need
      // not exist, only its location counts.
      return createRequire(origin).resolve(`${name}/package.json`);
    } catch {
      // the next place
    }
  }
  throw new Error(`${name} is not installed`);
}

/**
 * A generator, so that the PATH is searched only if the places before it had nothing.
 */
function* likelyOrigins(): Iterable<string> {
  yield import.meta.url;
  yield join(locateHalvoranDirectory(), 'codex/package.json');
  const ownCodex = findExecutableInPath('codex');
  if (ownCodex) yield realpathSync(ownCodex); // npm links its commands into the package
}

function assertManifest(
  path: string,
  expected: Record<string, unknown>,
  { readText }: Required<CodexExecutableSources>['fileSystem'],
): void {
  const text = attempt(() => readText(path), `Cannot read Codex package manifest at ${path}`);
  const invalid = `Invalid Codex package manifest at ${path}`;
  const manifest: unknown = attempt(() => JSON.parse(text), `${invalid}: malformed JSON`);
  if (!isRecord(manifest)) throw new Error(`${invalid}: expected a JSON object`);
  // Only the expected fields are compared, and strictly: a version that is a prefix of the other
  // does not pass, while further fields in the manifest are ignored.
  for (const [field, value] of Object.entries(expected)) {
    const found = manifest[field];
    if (found === value) continue;
    const message = `${invalid}: ${field} must be ${value}`;
    throw field === 'version' ? new CodexVersionError(message, String(found)) : new Error(message);
  }
}

function assertExecutableFile(
  path: string,
  { stat, assertExecutable }: Required<CodexExecutableSources>['fileSystem'],
): void {
  const found = attempt(() => stat(path), `Codex executable is missing at ${path}`);
  if (!found.isFile()) throw new Error(`Codex executable is not a regular file: ${path}`);
  attempt(() => assertExecutable(path), `Codex executable is not executable at ${path}`);
}

function assertSearchableFolder(
  path: string,
  { stat, assertExecutable }: Required<CodexExecutableSources>['fileSystem'],
): void {
  const found = attempt(() => stat(path), `Codex PATH directory is missing at ${path}`);
  if (!found.isDirectory()) throw new Error(`Codex PATH directory is not a directory: ${path}`);
  // For a folder the right to execute means that its entries can be reached.
  attempt(() => assertExecutable(path), `Codex PATH directory is not accessible at ${path}`);
}

/**
 * Puts what was being done in front of the reason and keeps the original error as the cause. The
 * work must be synchronous, since a promise that rejects later would pass by the catch.
 */
function attempt<Result>(work: () => Result, failure: string): Result {
  try {
    return work();
  } catch (cause) {
    throw new Error(`${failure}: ${errorMessage(cause)}`, { cause });
  }
}
