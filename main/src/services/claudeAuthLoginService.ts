import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { stripVTControlCharacters } from 'node:util';
import type { ClaudeAuthStatus, ClaudeSignInState } from '../../../shared/types/claudeAuth';
import type { LoggerLike } from '../../../shared/types/seams';
import { inBackground } from '../utils/background';
import { buildCommandEnv } from '../utils/commandRunner';
import { shellPathKnown } from '../utils/shellPath';
import { stampSpawnMarker } from '../utils/spawnMarker';
import { TextTail } from '../utils/textTail';
import { toolInvocation } from '../utils/windowsShim';
import { probeClaudeAuthStatus } from './claudeAccount';

/** The agent's own sign-in: how it is started, and how it is read. Seen with Claude Code 2.1.358. */
export const CLAUDE_LOGIN = {
  args: ['auth', 'login'],
  /** Complete only with the white space behind it: an address may come in two pieces. */
  authUrl: /https:\/\/\S+\/oauth\/authorize\S*(?=\s)/,
  codePrompt: /paste code here/i,
  success: /login successful/i,
};

const DEADLINE_MS = 10 * 60_000;
const TAIL_LENGTH = 4000;

export interface ClaudeAuthLoginDeps {
  findExecutable: () => string | undefined;
  logger: LoggerLike;
  deadlineMs?: number;
}

interface Login {
  agent: ChildProcessWithoutNullStreams;
  output: TextTail;
  errors: TextTail;
  deadline: NodeJS.Timeout;
  probe?: Promise<void>;
}

const IDLE: ClaudeSignInState = { phase: 'idle', authUrl: null, error: null, account: null };

/**
 * Signs the user's `claude` in without a terminal: shows the address that it prints, and hands it the code that the
 * user brings back. The credentials stay with the agent.
 */
export class ClaudeAuthLoginService {
  private state = IDLE;
  /** What an earlier sign-in still says no longer counts. */
  private login: Login | null = null;

  constructor(private readonly deps: ClaudeAuthLoginDeps) {}

  getState(): ClaudeSignInState {
    return { ...this.state };
  }

  /** Who is signed in now, or null when that cannot be known. */
  async status(): Promise<ClaudeAuthStatus | null> {
    await shellPathKnown();
    return probeClaudeAuthStatus(this.deps.findExecutable() ?? null);
  }

  /** Goes on with a sign-in that is under way. */
  start(): ClaudeSignInState {
    if (this.isUnderWay()) return this.getState();
    this.cancel();
    const executable = this.deps.findExecutable();
    if (!executable) {
      this.fail('Claude Code was not found on this computer. Install it, or set its path in Settings.');
      return this.getState();
    }
    this.state = { ...IDLE, phase: 'starting' };
    this.login = this.spawnLogin(executable);
    return this.getState();
  }

  submitCode(code: string): ClaudeSignInState {
    const isExpected = this.state.phase === 'awaiting-code' || this.state.phase === 'starting';
    if (!this.login?.agent.stdin.writable || !isExpected || !code.trim()) return this.getState();
    this.login.agent.stdin.write(`${code.trim()}\n`);
    this.state = { ...this.state, phase: 'verifying', error: null };
    return this.getState();
  }

  cancel(): ClaudeSignInState {
    const { login } = this;
    this.forgetLogin();
    login?.agent.kill();
    this.state = IDLE;
    return this.getState();
  }

  private isUnderWay(): boolean {
    return this.login !== null && this.state.phase !== 'succeeded';
  }

  private spawnLogin(executable: string): Login {
    const { command, args, windowsVerbatimArguments } = toolInvocation(executable, CLAUDE_LOGIN.args);
    const agent = spawn(command, args, {
      cwd: homedir(),
      env: stampSpawnMarker(buildCommandEnv()),
      windowsHide: true,
      windowsVerbatimArguments,
    });
    const { deadlineMs = DEADLINE_MS } = this.deps;
    const expire = () => {
      agent.kill();
      this.fail('The sign-in took too long. Start it again.');
    };
    const deadline = setTimeout(() => this.login === login && expire(), deadlineMs).unref();
    const login: Login = {
      agent,
      output: new TextTail(TAIL_LENGTH),
      errors: new TextTail(TAIL_LENGTH),
      deadline,
    };
    const whileCurrent =
      <Args extends unknown[]>(handle: (...args: Args) => void) =>
      (...args: Args) =>
        void (this.login === login && handle(...args));
    agent.stdout.setEncoding('utf8').on(
      'data',
      whileCurrent((text: string) => this.readOutput(login, text)),
    );
    agent.stderr.setEncoding('utf8').on(
      'data',
      whileCurrent((text: string) => login.errors.append(text)),
    );
    agent.stdin.on('error', () => {}); // the agent has left; its end tells more
    agent.on(
      'error',
      whileCurrent((error) => this.fail(`Claude Code could not be started: ${error.message}`)),
    );
    agent.on(
      'close',
      whileCurrent((code, signal) => this.end(login, code, signal)),
    );
    return login;
  }

  private readOutput(login: Login, text: string): void {
    login.output.append(text);
    const output = login.output.toString();
    const authUrl = this.state.authUrl ?? firstAddress(output);
    const words = stripVTControlCharacters(output);
    const isCodeWanted = authUrl !== null || CLAUDE_LOGIN.codePrompt.test(words);
    const isStarting = this.state.phase === 'starting';
    this.state = { ...this.state, authUrl, ...(isStarting && isCodeWanted && { phase: 'awaiting-code' }) };
    if (this.state.phase !== 'succeeded' && CLAUDE_LOGIN.success.test(words)) this.succeed(login);
  }

  private succeed(login: Login): void {
    clearTimeout(login.deadline);
    this.state = { ...this.state, phase: 'succeeded', error: null };
    login.agent.stdin.end(); // it may still be reading
    this.readAccount(login);
  }

  private end(login: Login, code: number | null, signal: NodeJS.Signals | null): void {
    if (this.state.phase === 'succeeded') this.readAccount(login);
    else if (code === 0) this.succeed(login);
    else {
      const reason = signal
        ? `The sign-in was interrupted (${signal}).`
        : `The sign-in did not complete (exit ${code ?? 'unknown'}).`;
      const [errors = '', output = ''] = [login.errors, login.output].map((tail) =>
        stripVTControlCharacters(tail.toString()).trim(),
      );
      this.fail(`${reason} ${errors || output.split('\n').slice(-3).join(' ')}`.trim());
    }
  }

  private fail(error: string): void {
    this.forgetLogin();
    this.state = { ...this.state, phase: 'failed', error, account: null };
  }

  private forgetLogin(): void {
    clearTimeout(this.login?.deadline);
    this.login = null;
  }

  /** The agent may tell of its success before it has stored it, so its end asks once more. */
  private readAccount(login: Login): void {
    if (this.state.account) return;
    const read = async () => {
      await login.probe;
      if (this.login !== login || this.state.account) return;
      const status = await this.status();
      if (this.login !== login || !status?.loggedIn) return;
      const { email, subscriptionType } = status;
      this.state = { ...this.state, account: { email, subscriptionType } };
    };
    login.probe = read();
    inBackground('[ClaudeAuth] reading the account', this.deps.logger, () => login.probe);
  }
}

/**
 * The address stands in a terminal hyperlink, whose label may repeat it. Escape characters end it like white space;
 * some labels follow it without any, and begin with the query once more.
 */
function firstAddress(output: string): string | null {
  const [address] = CLAUDE_LOGIN.authUrl.exec(output.replaceAll('\x1b', ' ').replaceAll('\x07', ' ')) ?? [];
  return address?.split('?').slice(0, 2).join('?') ?? null;
}
