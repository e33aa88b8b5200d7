/** Answers what OMP asks in dialogs: about its tools by itself, everything else through the inbox. */
import type { QuestionPayload } from '../../../../../shared/types/questions';
import type { QuestionRouterProvider } from '../laneSeams';
import type { OmpUiRequest, OmpUiResponse } from './rpc';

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

export class OmpQuestionBridge {
  /** OMP does nothing else until each of them is answered, not even stop. */
  private readonly open = new Set<string>();

  constructor(private readonly options: OmpQuestionBridgeOptions) {}

  get isWaiting(): boolean {
    return this.open.size > 0;
  }

  async handleQuestionRequest(request: OmpUiRequest): Promise<void> {
    const { getRunId, source, getQuestionRouter, onError } = this.options;
    this.open.add(request.id);
    try {
      const payload = toQuestionPayload(request);
      const router = getQuestionRouter();
      const { answers } = await router.requestQuestion(getRunId(), request.id, [payload], () => {}, source);
      this.respond(toOmpResponse(request, answers[payload.question]));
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

export function toQuestionPayload({ method, title, message, options = [] }: OmpUiRequest): QuestionPayload {
  const text = (given: string | undefined) => given?.trim() || undefined;
  const isFree = { multiSelect: false, options: [] };
  switch (method) {
    case 'select':
      return {
        header: 'Choose',
        question: text(title) ?? 'Choose an option',
        multiSelect: false,
        options: options.filter((label) => !OMP_OTHER_OPTION.test(label)).map((label) => ({ label })),
      };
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
