/*
 * Asks Codex about its version, its account, its models and its limits, and puts single questions
 * to the agent. Apart from the version checks, which only run the executable, requests go through
 * `withClient`, which resolves the executable, prepares environment and home, starts an app-server
 * and ends it once the work is over. The running clients are kept in a set so that `stop` can end
 * them early. Only the model catalog is remembered between calls.
 */
import { mkdirSync } from 'node:fs';
import { z } from 'zod';
import type { CatalogModel, ModelCatalog } from '../../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../../shared/types/onboardingDetection';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { errorMessage } from '../../../utils/errorMessage';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { findExecutableInPath, shellPathKnown } from '../../../utils/shellPath';
import { type Environment, stampSpawnMarker } from '../../../utils/spawnMarker';
import type { CliAvailability } from '../cli/AbstractCliManager';
import { probeCliVersion, TOO_SLOW } from '../cli/cliVersionProbe';
import { CodexChatGptAuthRequiredError, requireCodexChatGptAccount } from './appServer/account';
import { CodexAppServerClient, type InitializeParams } from './appServer/client';
import {
  CODEX_EXECUTABLE_VERSION,
  type CodexExecutable,
  CodexVersionError,
  prependCodexPathToEnvironment,
} from './codexExecutablePath';
import { type CodexAnswer, type CodexQuestion, CodexQuestionTurn } from './codexQuestion';
import { prepareCodexHome } from './preparedHomes';

/**
 * Counted from the moment of asking, not from the arrival of the answer.
 */
const MODEL_CATALOG_CACHE_TTL_MS = 5 * 60_000;

export interface CodexProbesDeps {
  resolveExecutable: () => CodexExecutable;
  environment: () => Promise<Environment>;
  clientVersion: string;
  logger: LoggerLike;
}

/** Questions to Codex that belong to no conversation. Each starts a process for itself. */
export class CodexProbes {
  private readonly clients = new Set<CodexAppServerClient>();
  /**
   * Holds the promise and not its result, so that callers who come while it is pending share one
   * process.
   */
  private catalog: { answer: Promise<ModelCatalog>; askedAtMs: number } | undefined;

  constructor(private readonly deps: CodexProbesDeps) {}

  /**
   * Failures become part of the answer instead of being thrown. The executable is asked itself, in
   * addition to what the look-up found out about it.
   */
  async testAvailability(): Promise<CliAvailability> {
    try {
      const { executablePath: path } = this.deps.resolveExecutable();
      const probe = await probeCliVersion(path, await this.deps.environment());
      const version = probe.version.trim();
      if (version.includes(CODEX_EXECUTABLE_VERSION)) return { available: true, version, path };
      const error = `Codex version mismatch: expected ${CODEX_EXECUTABLE_VERSION}, got ${version}`;
      return { available: false, error, version, path };
    } catch (error) {
      return { available: false, error: errorMessage(error) };
    }
  }

  /** Whether Codex is installed, and whether somebody is signed in with a ChatGPT account. */
  async detectAccount(): Promise<ToolDetection> {
    const nobody = { found: false };
    // `findOtherVersion` searches the PATH, so the PATH of the shell has to be known first.
    await shellPathKnown();
    let executable: CodexExecutable;
    try {
      executable = this.deps.resolveExecutable();
    } catch (error) {
      // A CodexVersionError already carries the version that was found. After any other failure
      // the PATH may still hold a Codex, and only if that gives no version either does it count as
      // not installed.
      const version = error instanceof CodexVersionError ? error.version : await this.findOtherVersion();
      const state = version ? 'wrong-version' : 'not-installed';
      return { state, runtime: { found: false, path: null, version }, account: nobody };
    }
    const runtime = { found: true, path: executable.executablePath, version: executable.version };
    try {
      const answer = await this.ask('account/read', { refreshToken: false });
      const { email, planType } = requireCodexChatGptAccount(answer).account;
      return { state: 'detected', runtime, account: { found: true, email, planType } };
    } catch (error) {
      if (error instanceof CodexChatGptAuthRequiredError) {
        return { state: 'signed-out', runtime, account: nobody };
      }
      // A process that failed or an answer that was not understood says nothing about the account,
      // so it must not be shown as signed out.
      throw error;
    }
  }

  /** The user's own Codex, which may have come another way than the one that can be spoken with. */
  private async findOtherVersion(): Promise<string | null> {
    const path = findExecutableInPath('codex');
    if (!path) return null;
    try {
      const { version } = await probeCliVersion(path, await this.deps.environment());
      // Cuts off the first word with its space, which leaves "0.159.2" here; a text without a
      // space stays as it is.
      return version.trim().replace(/^\S+ /, ''); // "codex-cli 0.159.2"
    } catch (error) {
      if (errorMessage(error).includes(TOO_SLOW)) throw error; // whether it works is not known
      return null; // what does not run is not there
    }
  }

  /** Asked once for everybody who wants it at the same time, and kept for a while. */
  async readModelCatalog(): Promise<ModelCatalog> {
    if (!this.catalog || Date.now() - this.catalog.askedAtMs >= MODEL_CATALOG_CACHE_TTL_MS) {
      const asked = { answer: this.ask('model/list', {}).then(toCatalog), askedAtMs: Date.now() };
      this.catalog = asked;
      // A failure is not kept, so the next caller asks again. The comparison keeps a late failure
      // from removing a newer request that has taken its place. Those who wait for the answer
      // still get the error.
      asked.answer.catch(() => {
        if (this.catalog === asked) this.catalog = undefined;
      });
    }
    // Each caller gets a copy, as a change to the shared answer would show up for everybody else
    // until it expires.
    return structuredClone(await this.catalog.answer);
  }

  /** How much of the subscription is used, as Codex also reports it by itself. */
  readRateLimits(): Promise<unknown> {
    return this.ask('account/rateLimits/read');
  }

  async stop(): Promise<void> {
    await Promise.all([...this.clients].map((client) => this.end(client)));
  }

  /** Has the agent itself answer, which may read the files in a folder and change nothing. */
  async askAgent(question: CodexQuestion): Promise<CodexAnswer> {
    // The listeners have to exist before the client, which takes them when it is made. Unlike
    // `ask`, this does not initialize the client itself but hands `run` what is needed for it.
    const turn = new CodexQuestionTurn(question);
    return this.withClient(question.cwd, turn.listeners, (client) => turn.run(client, this.self));
  }

  private ask(method: string, params?: object): Promise<unknown> {
    const cwd = locateHalvoranDirectory(); // where no repository has a say
    mkdirSync(cwd, { recursive: true });
    return this.withClient(cwd, {}, async (client) => {
      // The app-server takes no other request before this handshake.
      await client.initialize(this.self);
      return client.sendRequest(method, params);
    });
  }

  private async withClient<Answer>(
    cwd: string,
    listeners: CodexQuestionTurn['listeners'],
    work: (client: CodexAppServerClient) => Promise<Answer>,
  ): Promise<Answer> {
    await shellPathKnown();
    const { executablePath, pathDir } = this.deps.resolveExecutable();
    const environment = stampSpawnMarker(await this.deps.environment());
    const env = prependCodexPathToEnvironment(environment, pathDir);
    await prepareCodexHome({ command: executablePath, env });
    // The listeners are spread first, so that they cannot replace the command, the folder or the
    // environment.
    const client = new CodexAppServerClient({ ...listeners, command: executablePath, cwd, env });
    // Registered before the start, so that `stop` also reaches a process that is just coming up.
    this.clients.add(client);
    try {
      client.start();
      // Without `await` the `finally` would end the process while the work is still waiting for
      // its answer.
      return await work(client);
    } finally {
      await this.end(client);
    }
  }

  private get self(): InitializeParams {
    return {
      clientInfo: { name: 'halvoran', title: 'Halvoran', version: this.deps.clientVersion },
      capabilities: { experimentalApi: true, requestAttestation: false },
    };
  }

  /**
   * Never rejects because of a failed shutdown: in `withClient` that would replace the result or
   * the real error, and in `stop` it would cut short the wait for the other clients.
   */
  private async end(client: CodexAppServerClient): Promise<void> {
    try {
      await client.stop();
    } catch (error) {
      const reason = errorMessage(error);
      this.deps.logger.warn(`[CodexSdkManager] probe app-server shutdown teardown failed: ${reason}`);
    }
    this.clients.delete(client);
  }
}

/**
 * The entries stay unknown here, so that a damaged list and a damaged entry are reported with
 * different messages. The texts given to zod become the messages of its issues.
 */
const modelList = z.object({
  data: z.array(z.unknown(), 'Codex model/list returned an invalid response'),
  nextCursor: z.string('Codex model/list returned an invalid cursor').nullish(),
});
const model = z.object({
  id: z.string(),
  model: z.string(),
  displayName: z.string(),
  description: z.string(),
  hidden: z.boolean(),
  isDefault: z.boolean(),
});

/**
 * A single entry that does not fit fails the whole catalog, hidden ones included, since they are
 * checked before they are filtered out. Fields that the schema does not know are dropped.
 */
function toCatalog(answer: unknown): ModelCatalog {
  const list = modelList.safeParse(answer);
  if (!list.success) {
    throw new Error(list.error.issues[0]?.message ?? 'Codex model/list returned an invalid response');
  }
  const models = list.data.data.map((entry) => {
    const known = model.safeParse(entry);
    if (known.success) return known.data;
    throw new Error('Codex model/list returned an invalid model entry');
  });
  // The catalog's `id` is the entry's `model`, not the `id` that Codex gives it.
  const offered: CatalogModel[] = models
    .filter(({ hidden }) => !hidden)
    .map(({ model: id, displayName: label, description, isDefault }) => ({
      id,
      label,
      description,
      isDefault,
    }));
  // Sought among the offered models only: if the default is hidden, there is none, and the answer
  // is null.
  return { models: offered, defaultModel: offered.find(({ isDefault }) => isDefault)?.id ?? null };
}
