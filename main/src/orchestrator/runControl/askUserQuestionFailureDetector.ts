import type { QuestionOption, QuestionPayload } from '../../../../shared/types/questions';
import { isRecord } from '../../../../shared/utils/isRecord';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';

const QUESTION_TOOLS = ['AskUserQuestion', 'mcp__halvoran__halvoran_request_user_input'];

/** Other errors mean that the question was asked wrongly, or that a person has turned it down. */
const LOST_CONNECTION = /stream closed/i;

/**
 * Finds the questions of an agent that has lost its way to the people it asked, and works on without an answer. It
 * hears what one agent process says, in order.
 */
export class AskUserQuestionFailureDetector {
  /** Inputs of the questions that have no result yet. */
  private readonly open = new Map<unknown, unknown>();

  constructor(private readonly onFailure: (questions: QuestionPayload[]) => void) {}

  handleEvent(event: unknown): void {
    if (!isRecord(event) || !isRecord(event['message'])) return;
    const { content } = event['message'];
    for (const block of Array.isArray(content) ? content.filter(isRecord) : []) {
      if (event['type'] === 'assistant') this.noteCall(block);
      if (event['type'] === 'user') this.noteResult(block);
    }
  }

  private noteCall({ type, id, name, input }: Record<string, unknown>): void {
    if (type === 'tool_use' && QUESTION_TOOLS.some((tool) => tool === name)) this.open.set(id, input);
  }

  private noteResult({ type, tool_use_id: id, is_error: isError, content }: Record<string, unknown>): void {
    if (type !== 'tool_result' || !this.open.has(id)) return;
    const input = this.open.get(id);
    this.open.delete(id);
    const text = typeof content === 'string' ? content : JSON.stringify(content ?? '');
    if (isError === true && LOST_CONNECTION.test(text)) this.onFailure(extractQuestions(input));
  }
}

/** Whatever can be read of them: a question with fewer choices is better than none. */
function extractQuestions(input: unknown): QuestionPayload[] {
  const questions = isRecord(input) ? input['questions'] : undefined;
  return recordsOf(questions).flatMap(({ question, header, multiSelect, multi_select, options }) => {
    if (typeof question !== 'string') return [];
    return {
      question,
      header: typeof header === 'string' ? header : '',
      multiSelect: multiSelect === true || multi_select === true,
      options: extractOptions(options),
    };
  });
}

function extractOptions(raw: unknown): QuestionOption[] {
  const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return recordsOf(raw).flatMap(({ label, description, preview }) =>
    typeof label === 'string'
      ? withoutAbsent({ label, description: textOf(description), preview: textOf(preview) })
      : [],
  );
}

function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
