import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  type CodexExecutable,
  resolveCodexExecutablePath,
} from '../../main/src/services/panels/codex/codexExecutablePath';

/**
 * The real agent executables and the environment that keeps them on this machine: a home of their own, a
 * made-up key and the scripted model as the vendor. `npm test` installs them; by hand: npm ci --prefix test/agents
 */
const require = createRequire(new URL('package.json', import.meta.url));

const CLOSED_DOOR = 'http://127.0.0.1:9';
export const MADE_UP_KEY = 'made-up-key-0123456789';

export function claudeExecutable(): string {
  const libc =
    process.platform === 'linux' && !existsSync('/lib64/ld-linux-x86-64.so.2') ? ['', '-musl'] : [''];
  for (const suffix of libc) {
    try {
      const manifest = `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}${suffix}/package.json`;
      return join(dirname(require.resolve(manifest)), process.platform === 'win32' ? 'claude.exe' : 'claude');
    } catch {
      // the next kind of C library
    }
  }
  throw new Error('The test agents are not installed. Run: npm ci --prefix test/agents');
}

export function codexExecutable(): string {
  return join(dirname(require.resolve('@openai/codex/package.json')), '../../.bin/codex');
}

/** The same without the script around it. */
export function installedCodex(): CodexExecutable {
  return resolveCodexExecutablePath({
    resolvePackageJson: (name, from) =>
      (from ? createRequire(from) : require).resolve(`${name}/package.json`),
  });
}

/** Holds `omp`, which is a script, and the `bun` that runs it. */
const scriptsFolder = fileURLToPath(new URL('node_modules/.bin', import.meta.url));

export const ompExecutable = (): string => join(scriptsFolder, 'omp');
export const piExecutable = (): string => fileURLToPath(new URL('bin/pi', import.meta.url));

/** `home` is the agent's home folder, `model` the address of a scripted model. */
export function agentEnvironment(model: string, home: string): Record<string, string> {
  return {
    PATH: process.env.PATH ?? '',
    HOME: home,
    ANTHROPIC_BASE_URL: model,
    ANTHROPIC_API_KEY: MADE_UP_KEY,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
    CODEX_HOME: join(home, '.codex'),
    SCRIPTED_KEY: MADE_UP_KEY,
    // Whatever would leave this machine meets a closed door.
    HTTP_PROXY: CLOSED_DOOR,
    HTTPS_PROXY: CLOSED_DOOR,
    NO_PROXY: '127.0.0.1,localhost',
  };
}

export function ompEnvironment(model: string, home: string): Record<string, string> {
  return { ...agentEnvironment(model, home), PATH: `${scriptsFolder}${delimiter}${process.env.PATH}` };
}

export function piEnvironment(model: string, home: string): Record<string, string> {
  mkdirSync(join(home, '.pi/agent'), { recursive: true });
  const models = { providers: { anthropic: { baseUrl: model } } }; // it reads no ANTHROPIC_BASE_URL
  writeFileSync(join(home, '.pi/agent/models.json'), JSON.stringify(models));
  return { ...ompEnvironment(model, home), PI_OFFLINE: '1' };
}

/** Answers the first-run, key and folder-trust questions of `claude` before its terminal can ask them. */
export function settleClaudeHome(home: string, worktrees: string[] = []): void {
  const trusted = { hasTrustDialogAccepted: true, hasCompletedProjectOnboarding: true };
  const settings = {
    hasCompletedOnboarding: true,
    theme: 'dark',
    customApiKeyResponses: { approved: [MADE_UP_KEY.slice(-20)], rejected: [] },
    projects: Object.fromEntries(worktrees.map((worktree) => [worktree, trusted])),
  };
  writeFileSync(join(home, '.claude.json'), JSON.stringify(settings));
}

/** Points `codex` at the scripted model. */
export function settleCodexHome(model: string, home: string): void {
  mkdirSync(join(home, '.codex'), { recursive: true });
  writeFileSync(
    join(home, '.codex/config.toml'),
    `model = "gpt-5"
model_provider = "scripted"
[model_providers.scripted]
name = "scripted"
base_url = "${model}/v1"
wire_api = "responses"
env_key = "SCRIPTED_KEY"
`,
  );
}

/** The same for a person who is signed in to ChatGPT, as far as Codex can tell. */
export function signInToCodex(model: string, home: string): void {
  const folder = join(home, '.codex');
  mkdirSync(folder, { recursive: true });
  const claims = { chatgpt_plan_type: 'plus', chatgpt_account_id: 'made-up-account' };
  const token = [
    { alg: 'none' },
    { email: 'ada@example.com', exp: 4_102_444_800, 'https://api.openai.com/auth': claims },
    'unsigned',
  ]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  const tokens = {
    id_token: token,
    access_token: token,
    refresh_token: 'made-up',
    account_id: 'made-up-account',
  };
  const auth = { auth_mode: 'chatgpt', tokens, last_refresh: new Date().toISOString() };
  writeFileSync(join(folder, 'auth.json'), JSON.stringify(auth));
  writeFileSync(
    join(folder, 'config.toml'),
    `model = "gpt-5"
model_provider = "scripted"
chatgpt_base_url = "${model}"
[model_providers.scripted]
name = "scripted"
base_url = "${model}/v1"
wire_api = "responses"
requires_openai_auth = true
`,
  );
}
