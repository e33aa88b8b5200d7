/*
 * Carries the user-input requests of Codex to the question router and the answers back. A request
 * is turned into the router's payload, waits there under its run and source, and is answered by
 * question id. When something fails on the way, the message goes to onError and Codex gets the
 * cancelled answer. Teardown clears by the same run and source under which the questions were put.
 */
import type { QuestionAnswer, QuestionPayload } from '../../../../../../shared/types/questions';
import type { ClearOptions, QuestionRouter } from '../../../../orchestrator/questionRouter';
import { errorMessage } from '../../../../utils/errorMessage';
import { cancelServerRequest, type ServerRequestOf } from './serverRequests';

type UserInputRequest = ServerRequestOf<'item/tool/requestUserInput'>;
type CodexQuestion = UserInputRequest['params']['questions'][number];

export interface QuestionBridgeOptions {
  runId: string;
  questionRouter: Pick<QuestionRouter, 'requestQuestion' | 'clearPendingForSource'>;
  source: string;
  onError: (message: string) => void;
}

/** Brings the questions of Codex before a person. */
export class CodexAppServerQuestionBridge {
  constructor(private readonly options: QuestionBridgeOptions) {}

  /** Resolves once the request is answered. Never rejects. */
  async handleServerRequest(request: UserInputRequest): Promise<void> {
    const { runId, questionRouter, source, onError } = this.options;
    const { itemId, questions } = request.params;
    try {
      const payload = questions.map(toQuestionPayload);
      const answer = await questionRouter.requestQuestion(runId, itemId, payload, () => {}, source);
      request.respond(toCodexResponse(questions, answer));
    } catch (error) {
      onError(`Codex question routing failed for request ${request.id}: ${errorMessage(error)}`);
      // Codex still waits, so it hears { answers: {} }. This also covers a respond that failed
      // above, since cancelling swallows a second failure.
      cancelServerRequest(request);
    }
  }

  /** Whoever waits hears that nobody answers. */
  teardown(clear?: ClearOptions): void {
    const { runId, questionRouter, source, onError } = this.options;
    try {
      questionRouter.clearPendingForSource(runId, source, clear);
    } catch (error) {
      onError(`Failed to clear pending Codex questions for run ${runId}: ${errorMessage(error)}`);
    }
  }
}

export function toQuestionPayload(question: CodexQuestion): QuestionPayload {
  // Null options, a question without given choices, become an empty list.
  return { ...question, multiSelect: false, options: question.options ?? [] };
}

/** People answer by the words of the question, Codex reads by its id. */
export function toCodexResponse(questions: readonly CodexQuestion[], { answers }: QuestionAnswer): object {
  // A question without an answer is left out. With a: "Where?" and b: "When?", the answers {
  // "Where?": "Here" } give { answers: { a: { answers: ["Here"] } } }.
  const answered = questions.flatMap(({ id, question }) => {
    const text = answers[question];
    return text === undefined ? [] : [[id, { answers: [text] }] as const];
  });
  return { answers: Object.fromEntries(answered) };
}
