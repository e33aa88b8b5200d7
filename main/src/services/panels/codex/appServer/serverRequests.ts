/**
 * What Codex asks while it works, as version 0.159.2 asks it (`codex app-server generate-ts --experimental`).
 *
 * The shapes are strict: a question that is not wholly understood must not be answered. Unknown members are passed
 * on at the top, for people to read, and dropped further down, so that nobody grants what nobody has seen.
 */
import { z } from 'zod';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import type { RequestId } from './frames';
import { commandAction } from './protocol';

const text = z.string();
const number = z.number();
const texts = z.array(text);

/**
 * For requests that belong to an item. Elicitations have ofToolServer instead, which names no
 * item.
 */
const ofItem = { threadId: text, turnId: text, itemId: text };

const networkPolicyAmendment = z.object({ host: text, action: z.enum(['allow', 'deny']) });

/**
 * A kind that is not listed fails the whole request around it. "unknown" is itself a listed kind
 * and carries its path as text.
 */
const specialPath = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['root', 'minimal', 'tmpdir', 'slash_tmp']) }),
  z.object({ kind: z.literal('project_roots'), subpath: text.nullable() }),
  z.object({ kind: z.literal('unknown'), path: text, subpath: text.nullable() }),
]);

const fileSystemPath = z.discriminatedUnion('type', [
  z.object({ type: z.literal('path'), path: text }),
  z.object({ type: z.literal('glob_pattern'), pattern: text }),
  z.object({ type: z.literal('special'), value: specialPath }),
]);

/**
 * Serves the permissions request and the additional permissions of a command. Network and
 * fileSystem may be null but not missing. Neither they nor their entries are loose, so an unknown
 * member in them is dropped before anybody is shown the profile.
 */
const permissionProfile = z.object({
  network: z.object({ enabled: z.boolean().nullable() }).nullable(),
  fileSystem: z
    .object({
      read: texts.nullable(),
      write: texts.nullable(),
      globScanMaxDepth: number.optional(),
      entries: z
        .array(z.object({ path: fileSystemPath, access: z.enum(['read', 'write', 'deny']) }))
        .optional(),
    })
    .nullable(),
});

/**
 * The first form that parses counts. The refinement in the last one keeps a broken exec policy
 * amendment from passing as a network decision: with {} beside a valid network amendment, the
 * second form lacks execpolicy_amendment and the third refuses a record, so the request fails.
 * With null in that place, the third form takes it.
 */
const commandDecision = z.union([
  z.enum(['accept', 'acceptForSession', 'decline', 'cancel']),
  z.object({ acceptWithExecpolicyAmendment: z.object({ execpolicy_amendment: texts }) }),
  z.object({
    acceptWithExecpolicyAmendment: z
      .unknown()
      .refine((amendment) => !isRecord(amendment))
      .optional(),
    applyNetworkPolicyAmendment: z.object({ network_policy_amendment: networkPolicyAmendment }),
  }),
]);

/**
 * Nullable members must be present, nullish ones may also be missing. A command action of an
 * unlisted type fails the whole request here, whereas a command item in protocol.ts falls back to
 * an empty list.
 */
const commandApproval = z.looseObject({
  ...ofItem,
  kind: z.enum(['command', 'writeStdin']).optional(), // older servers approve nothing but commands
  startedAtMs: number,
  environmentId: text.nullable(),
  approvalId: text.nullish(),
  reason: text.nullish(),
  command: text.nullish(),
  cwd: text.nullish(),
  networkApprovalContext: z
    .object({ host: text, protocol: z.enum(['http', 'https', 'socks5Tcp', 'socks5Udp']) })
    .nullish(),
  additionalPermissions: permissionProfile.nullish(),
  proposedExecpolicyAmendment: texts.nullish(),
  proposedNetworkPolicyAmendments: z.array(networkPolicyAmendment).nullish(),
  commandActions: z.array(commandAction).nullish(),
  availableDecisions: z.array(commandDecision).nullish(),
});

/**
 * Says nothing of the changes themselves; the itemId names the item that they belong to.
 */
const fileChangeApproval = z.looseObject({
  ...ofItem,
  startedAtMs: number,
  reason: text.nullish(),
  grantRoot: text.nullish(),
});

/**
 * Unlike in the approvals above, cwd and reason must be present here, though the reason may be
 * null.
 */
const permissionsApproval = z.looseObject({
  ...ofItem,
  environmentId: text.nullable(),
  startedAtMs: number,
  cwd: text,
  reason: text.nullable(),
  permissions: permissionProfile,
});

/**
 * SecretAnswers relies on two members: isSecret decides whether the answer is kept out of the
 * notifications, and itemId is what it later finds as call_id. Each question is strict, so a
 * missing isSecret fails the request instead of counting as false.
 */
const userInputRequest = z.looseObject({
  ...ofItem,
  isBlocking: z.boolean().optional(),
  autoResolutionMs: number.nullable(),
  questions: z.array(
    z.object({
      id: text,
      header: text,
      question: text,
      isOther: z.boolean(),
      isSecret: z.boolean(),
      options: z.array(z.object({ label: text, description: text })).nullable(),
    }),
  ),
});

const field = { title: text.optional(), description: text.optional() };
const choices = z.array(z.object({ const: text, title: text }));
/**
 * The two array forms of formField share this and differ in their items: bare texts under "enum",
 * or values with a title under "anyOf".
 */
const choiceOfMany = {
  ...field,
  type: z.literal('array'),
  minItems: number.optional(),
  maxItems: number.optional(),
  default: texts.optional(),
};
/**
 * The type tells the forms apart, except for the two arrays, which their items separate. A text
 * with given choices parses as the first form and loses the choices: { type: "string", enum: ["a",
 * "b"] } becomes { type: "string" }.
 */
const formField = z.union([
  // One of several given texts is a text as well.
  z.object({
    ...field,
    type: z.literal('string'),
    minLength: number.optional(),
    maxLength: number.optional(),
    format: z.enum(['email', 'uri', 'date', 'date-time']).optional(),
    default: text.optional(),
  }),
  z.object({
    ...field,
    type: z.enum(['number', 'integer']),
    minimum: number.optional(),
    maximum: number.optional(),
    default: number.optional(),
  }),
  z.object({ ...field, type: z.literal('boolean'), default: z.boolean().optional() }),
  z.object({ ...choiceOfMany, items: z.object({ type: z.literal('string'), enum: texts }) }),
  z.object({ ...choiceOfMany, items: z.object({ anyOf: choices }) }),
]);

/**
 * The turn may be null, so a tool server can ask outside of one. The _meta member takes any JSON
 * value, null included, but must be present.
 */
const ofToolServer = {
  threadId: text,
  turnId: text.nullable(),
  serverName: text,
  _meta: z.json(),
  message: text,
};

/**
 * Only the "form" mode has its fields checked one by one, and a single field that formField does
 * not know fails the request. The two OpenAI modes take any JSON as their schema.
 */
const elicitation = z.discriminatedUnion('mode', [
  z.looseObject({
    ...ofToolServer,
    mode: z.literal('form'),
    requestedSchema: z.object({
      $schema: text.optional(),
      type: z.literal('object'),
      properties: z.record(text, formField),
      required: texts.optional(),
    }),
  }),
  z.looseObject({
    ...ofToolServer,
    mode: z.enum(['openai/form', 'openaiForm']),
    requestedSchema: z.json(),
  }),
  z.looseObject({ ...ofToolServer, mode: z.literal('url'), url: text, elicitationId: text }),
]);

/** Every question that Codex can put, and what it hears when nobody decides. */
export const SERVER_REQUESTS = {
  'item/commandExecution/requestApproval': { params: commandApproval, cancelled: { decision: 'cancel' } },
  'item/fileChange/requestApproval': { params: fileChangeApproval, cancelled: { decision: 'cancel' } },
  'item/permissions/requestApproval': {
    params: permissionsApproval,
    cancelled: { permissions: {}, scope: 'turn', strictAutoReview: true },
  },
  'mcpServer/elicitation/request': {
    params: elicitation,
    cancelled: { action: 'cancel', content: null, _meta: null },
  },
  'item/tool/requestUserInput': { params: userInputRequest, cancelled: { answers: {} } },
} as const;

/**
 * Derived from the table, so a new entry there widens this union, the parameter types and the
 * check in isServerRequestMethod together.
 */
export type ServerRequestMethod = keyof typeof SERVER_REQUESTS;

/**
 * The parameters as they are after parsing, with the members that the strict objects drop already
 * gone.
 */
export type ServerRequestParams<Method extends ServerRequestMethod> = z.infer<
  (typeof SERVER_REQUESTS)[Method]['params']
>;

export interface RpcFailure {
  code: number;
  message: string;
  data?: unknown;
}

/** The first answer counts. What comes later, or after the end of the process, goes nowhere. */
interface Answering {
  id: RequestId;
  respond(result: object): void;
  reject(error: RpcFailure): void;
}

export type ServerRequestOf<Method extends ServerRequestMethod> = Answering & {
  method: Method;
  params: ServerRequestParams<Method>;
};

/**
 * Builds one type for each method and joins them into a union. Comparing the method therefore
 * narrows the params too, which handleIsolationRequest needs before it reads serverName.
 */
export type ServerRequest = { [Method in ServerRequestMethod]: ServerRequestOf<Method> }[ServerRequestMethod];

export function isServerRequestMethod(method: string): method is ServerRequestMethod {
  // An "in" check would also accept inherited names such as "toString", for which the table has no
  // schema.
  return Object.hasOwn(SERVER_REQUESTS, method);
}

/** For a request that nobody decides about. Never throws. */
export function cancelServerRequest(request: ServerRequest): void {
  try {
    // The method picks an answer in the shape that its request expects: { decision: "cancel" } for
    // a command, an empty grant for a permissions request.
    request.respond(SERVER_REQUESTS[request.method].cancelled);
  } catch {
    // The write has ended the connection, which is reported, and the request with it.
  }
}
