/*
 * Checks what the page sends about a prototype and passes it on to the server manager. Each
 * channel goes through one helper, which validates first and starts the work only with a valid
 * input; otherwise the page gets the validation error as a refusal.
 */
import { z } from 'zod';
import type { LoggerLike } from '../../../shared/types/seams';
import type { DesignPrototypeServerManager } from '../services/previews';
import type { Messaging } from '../shell';
import { answeringWithReason, answerRequests, refuse } from './requests';
import { validateInput } from './validateInput';

export interface DesignPrototypeHandlerDeps {
  prototypeServers: Pick<DesignPrototypeServerManager, 'ensure' | 'stop' | 'hostComment'>;
  logger: LoggerLike;
}

/**
 * An empty run id is refused before it reaches the server manager.
 */
const id = z.string().min(1);

/** Lets the page show running prototypes. What becomes of them by itself, it hears on "design:proto-server:event". */
export function registerDesignPrototypeHandlers(
  messaging: Pick<Messaging, 'handle'>,
  { prototypeServers, logger }: DesignPrototypeHandlerDeps,
): void {
  // The input type comes from the schema, so the work receives checked values though the given
  // ones are unknown. Host comments pass their arguments as one tuple, which also refuses a
  // missing or extra argument; their html may be empty.
  const answer = <Input, Data>(
    channel: string,
    schema: z.ZodType<Input>,
    given: unknown,
    work: (input: Input) => Promise<Data>,
  ) =>
    answeringWithReason(logger, 'The prototype could not be shown', async () => {
      const input = validateInput(schema, given, channel);
      return input.ok ? { success: true as const, data: await work(input.value) } : refuse(input.error);
    });
  answerRequests(messaging, {
    'design:proto-server:ensure': (runId) =>
      answer('design:proto-server:ensure', id, runId, (run) => prototypeServers.ensure(run)),
    'design:proto-server:stop': (runId) =>
      answer('design:proto-server:stop', id, runId, (run) => prototypeServers.stop(run)),
    'design:proto-server:host-comment': (...given) =>
      answer('design:proto-server:host-comment', z.tuple([id, z.string()]), given, ([runId, html]) =>
        prototypeServers.hostComment(runId, html),
      ),
  });
}
