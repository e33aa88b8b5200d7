/** Answers what OMP asks in dialogs: about its tools by itself, everything else through the inbox. */
import { z } from 'zod';
import type { QuestionPayload } from '../../../../../shared/types/questions';
import type { QuestionRouterProvider } from '../laneSeams';
import type { OmpMessage, OmpUiRequest, OmpUiResponse } from './rpc';

const OMP_APPROVAL_PROMPT_PREFIX = 'Allow tool: ';
const OMP_APPROVE_OPTION = 'Approve';
const OMP_DENY_OPTION = 'Deny';
/** Its way to let people write something of their own, for which our cards have a field. */
const OMP_OTHER_OPTION = /^Other \(type your own\)$/i;
const HEADLINE_CHARACTERS = 200;

/** They show something and wait for no answer. */
const NOTICES = ['setWidget', 'setStatus', 'setTitle', 'notify'];
const CONTENT_DIALOGS = ['select', 'confirm', 'input', 'editor'];

export interface OmpApprovalBridgeOptions {
  respond: (response: OmpUiResponse) => void;
  /** Whether the gate of this session has proved that it stands. */
  isGateVerified: () => boolean;
  onSurfacedError: (message: string) => void;
  onQuestionRequest: (request: OmpUiRequest) => void;
}

export class OmpApprovalBridge {
  constructor(private readonly options: OmpApprovalBridgeOptions) {}

  handleUiRequest(request: OmpUiRequest): void {
    const { respond, onQuestionRequest } = this.options;
    const { id, method, title = '' } = request;
    if (method === 'select' && title.startsWith(OMP_APPROVAL_PROMPT_PREFIX)) {
      respond({ type: 'extension_ui_response', id, value: this.judge(title) });
    } else if (CONTENT_DIALOGS.includes(method)) {
      onQuestionRequest(request);
    } else if (!NOTICES.includes(method)) {
      respond(cancelledResponse(id));
    }
  }

  /** OMP asks only about calls that the gate has let through. */
  private judge(title: string): string {
    if (this.options.isGateVerified()) return OMP_APPROVE_OPTION;
    this.options.onSurfacedError(`OMP asked before its gate was there, and was refused: ${firstLine(title)}`);
    return OMP_DENY_OPTION;
  }
}

function firstLine(text: string): string {
  const line = text.split('\n', 1)[0] ?? '';
  return line.length > HEADLINE_CHARACTERS ? `${line.slice(0, HEADLINE_CHARACTERS)}…` : line;
}

export interface OmpQuestionBridgeOptions {
  getRunId: () => string;
  /** Tells this agent's questions from those of others in the run. */
  source: string;
  getQuestionRouter: QuestionRouterProvider;
  respond: (response: OmpUiResponse) => void;
  onError: (error: Error) => void;
}

/** A call of OMP's own tool for questions. Its dialogs tell less. */
const askCall = z.object({
  questions: z.array(
    z.object({
      question: z.string(),
      multi: z.boolean().optional(),
      options: z.array(z.object({ label: z.string(), description: z.string().optional() })),
    }),
  ),
});
type AskedQuestion = z.infer<typeof askCall>['questions'][number];

export class OmpQuestionBridge {
  /** OMP does nothing else until each of them is answered, not even stop. */
  private readonly open = new Set<string>();
  /** What the agent has called the tool with last. */
  private asked: readonly AskedQuestion[] = [];
  /** Goes into the next dialog, which asks for the person's own words. */
  private ownWords: string | undefined;

  constructor(private readonly options: OmpQuestionBridgeOptions) {}

  get isWaiting(): boolean {
    return this.open.size > 0;
  }

  noticeMessage(message: OmpMessage): void {
    if (message.role !== 'assistant') return;
    const asked = message.content.flatMap((block) =>
      block.type === 'toolCall' && block.name === 'ask'
        ? (askCall.safeParse(block.arguments).data?.questions ?? [])
        : [],
    );
    if (asked.length > 0) this.asked = asked;
  }

  async handleQuestionRequest(request: OmpUiRequest): Promise<void> {
    const { getRunId, source, getQuestionRouter, onError, respond } = this.options;
    const { ownWords } = this;
    this.ownWords = undefined;
    if (request.method === 'editor' && ownWords !== undefined) {
      return respond({ type: 'extension_ui_response', id: request.id, value: ownWords });
    }
    this.open.add(request.id);
    try {
      const payload = toQuestionPayload(request, this.asked);
      const router = getQuestionRouter();
      const { answers } = await router.requestQuestion(getRunId(), request.id, [payload], () => {}, source);
      const answer = answers[payload.question];
      const other = request.options?.find((label) => OMP_OTHER_OPTION.test(label));
      if (!payload.multiSelect || !other || answer === undefined) {
        return this.respond(toOmpResponse(request, answer));
      }
      // Picked one by one, a question among several could never be left: only the keys of OMP's own screen do that.
      this.ownWords = answer;
      this.respond(toOmpResponse(request, other));
    } catch (cause) {
      if (!this.open.has(request.id)) return; // it is given up already
      onError(new Error('OMP question routing failed', { cause }));
      this.respond(cancelledResponse(request.id));
    }
  }

  /** Nobody waits for an answer any more. */
  cancel(): void {
    if (!this.isWaiting) return;
    for (const id of this.open) this.respond(cancelledResponse(id));
    const { getRunId, source, getQuestionRouter } = this.options;
    getQuestionRouter().clearPendingForSource(getRunId(), source);
  }

  private respond(response: OmpUiResponse): void {
    if (this.open.delete(response.id)) this.options.respond(response);
  }
}

export function toQuestionPayload(
  { method, title, message, options = [] }: OmpUiRequest,
  asked: readonly AskedQuestion[] = [],
): QuestionPayload {
  const text = (given: string | undefined) => given?.trim() || undefined;
  const isFree = { multiSelect: false, options: [] };
  switch (method) {
    case 'select': {
      // One of several is counted: "Which tea? (1/2)".
      const known = asked.find(({ question }) => title?.replace(/ \(\d+\/\d+\)$/, '') === question);
      const described = (label: string) =>
        known?.options.find((option) => option.label === label) ?? { label };
      return {
        header: 'Choose',
        question: text(title) ?? 'Choose an option',
        multiSelect: known?.multi ?? false,
        options: options.filter((label) => !OMP_OTHER_OPTION.test(label)).map(described),
      };
    }
    case 'confirm':
      return {
        header: 'Confirm',
        question: text(message) ?? text(title) ?? 'Continue?',
        multiSelect: false,
        options: [{ label: 'Confirm' }, { label: 'Cancel' }],
      };
    case 'input':
      return { header: 'Input', question: text(title) ?? 'Enter a response', ...isFree };
    case 'editor':
      return { header: 'Response', question: text(title) ?? 'Enter a response', ...isFree };
    default:
      throw new Error(`Unsupported OMP question method: ${method}`);
  }
}

/** Without an answer the dialog is closed. */
export function toOmpResponse({ id, method }: OmpUiRequest, answer: string | undefined): OmpUiResponse {
  if (answer === undefined) return cancelledResponse(id);
  const type = 'extension_ui_response';
  if (method !== 'confirm') return { type, id, value: answer };
  return { type, id, confirmed: answer.trim().toLowerCase() === 'confirm' };
}

export const cancelledResponse = (id: string): OmpUiResponse => ({
  type: 'extension_ui_response',
  id,
  cancelled: true,
});
