/*
 * Makes the client reject where the main process answers with a refusal as ordinary data. The
 * types and the link do the same work twice: `OpenedRouter` rewrites the output type of each query
 * and mutation, and `openingLink` opens the answers while the program runs. Both have to follow
 * the rules of openAnswer.ts, or callers would be promised another shape than they get.
 */
import type { TRPCLink } from '@trpc/client';
import type {
  AnyTRPCSubscriptionProcedure,
  TRPCBuiltRouter,
  TRPCMutationProcedure,
  TRPCQueryProcedure,
  TRPCRouterRecord,
} from '@trpc/server';
import { observable } from '@trpc/server/observable';
import type { AppRouter } from '../../../main/src/orchestrator/rpc/appRouter';
import { type Opened, openAnswer } from './openAnswer';

/** The RPC tree as the page sees it: each call answers its data. */
export type OpenedRouter = TRPCBuiltRouter<
  AppRouter['_def']['_config']['$types'],
  OpenedRecord<AppRouter['_def']['record']>
>;

/**
 * Walks the tree of procedures and goes down into nested records. Subscriptions keep their type,
 * because the link passes their events on unopened.
 */
type OpenedRecord<Entries extends TRPCRouterRecord> = {
  [Name in keyof Entries]: Entries[Name] extends AnyTRPCSubscriptionProcedure
    ? Entries[Name]
    : Entries[Name] extends TRPCQueryProcedure<infer Definition>
      ? TRPCQueryProcedure<OpenedDefinition<Definition>>
      : Entries[Name] extends TRPCMutationProcedure<infer Definition>
        ? TRPCMutationProcedure<OpenedDefinition<Definition>>
        : Entries[Name] extends TRPCRouterRecord
          ? OpenedRecord<Entries[Name]>
          : never;
};

/**
 * Replaces only the output; input and meta stay as the procedure declares them.
 */
type OpenedDefinition<Definition extends { meta: unknown; input: unknown; output: unknown }> = Omit<
  Definition,
  'output'
> & { output: Opened<Definition['output']> };

/** Turns refusals that come as an answer into errors, so that nobody can overlook one. */
export const openingLink: TRPCLink<OpenedRouter> =
  () =>
  ({ op, next }) =>
    observable((observer) =>
      next(op).subscribe({
        next(envelope) {
          const { result } = envelope;
          // Events of a subscription are no answers, and a result of another type than `data` has
          // nothing to open.
          if (op.type === 'subscription' || result.type !== 'data') return observer.next(envelope);
          try {
            observer.next({ ...envelope, result: { ...result, data: openAnswer(result.data) } });
          } catch (error) {
            // A throw from `openAnswer` becomes the error of the call, so the caller's promise
            // rejects with the `RefusedRequest`. The cast is needed because the observer expects
            // the client's own error type.
            observer.error(error as never);
          }
        },
        error: (error) => observer.error(error),
        complete: () => observer.complete(),
      }),
    );
