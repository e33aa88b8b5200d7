import { z } from 'zod';
import type { Question, QuestionOption, QuestionPayload } from '../../../../shared/types/questions';
import type { ReviewItem } from '../../../../shared/types/reviews';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import type { Ask, AskAnswer, AskReply } from '../../asks/ask';
import type { AskOrigin } from './origin';

/** Takes the answer to one question of a call. */
type AnswerQuestion = (question: Question, asked: string, answer: string) => Promise<unknown>;

/** An agent may ask several things at once. Each is answered by itself. */
export function questionAsks(question: Question, origin: AskOrigin, answer: AnswerQuestion): Ask[] {
  const since = parseTimestamp(question.createdAt).getTime();
  const asked = question.questions.length > 0 ? question.questions : [UNREADABLE];
  return asked.map((one, index) => ({
    ...origin,
    id: `${question.id}:${index}`,
    question: one.question,
    // The agent goes on once it has all the answers.
    ...(asked.length > 1 && { about: `Question ${index + 1} of ${asked.length}` }),
    subject: previewsOf(one.options),
    since,
    answers: answersTo(one),
    wordsKey: `${question.runId}:${one.question}`, // its agent may end while the person writes
    isMultiple: one.multiSelect && one.options.length > 0,
    reply: (reply) => answer(question, one.question, answerInWords(one, reply)),
  }));
}

/** Of an agent that has ended meanwhile. */
export function recoveredQuestion({ id, run_id, created_at, payload }: ReviewItem): Question {
  const { data: questions = [] } = recovered.safeParse(payload?.recoveredQuestions);
  return {
    id,
    runId: run_id ?? '',
    workflowName: '',
    toolUseId: '',
    questions,
    status: 'pending',
    createdAt: created_at,
    answeredAt: null,
    answerJson: null,
  };
}

const recovered = z.array(
  z.object({
    question: z.string(),
    header: z.string().default(''),
    multiSelect: z.boolean().default(false),
    options: z
      .array(
        z.object({
          label: z.string(),
          description: z.string().optional(),
          preview: z.string().optional(),
        }),
      )
      .default([]),
    isOther: z.boolean().optional(),
    isSecret: z.boolean().optional(),
  }),
);

/** What was stored cannot be read any more, and yet the agent waits. */
const UNREADABLE: QuestionPayload = {
  question: 'The agent asks something that cannot be shown. What should it do?',
  header: '',
  multiSelect: false,
  options: [],
};

function answersTo({ options, isOther, isSecret }: QuestionPayload): AskAnswer[] {
  const inWords = isSecret
    ? ({ label: 'Type it', given: 'Answered', words: 'secret' } as const)
    : ({ label: 'Write an answer', words: 'open' } as const);
  const offered = options.map(({ label, description }) => ({ label, given: label, about: description }));
  if (options.length > 0 && isOther === false) return offered;
  return [...offered, inWords];
}

/** The agent reads one text, also where several options were picked. */
const answerInWords = ({ options }: QuestionPayload, { numbers, words }: AskReply): string =>
  [...numbers.map((number) => options[number - 1]?.label), words].filter(Boolean).join(', ');

function previewsOf(options: readonly QuestionOption[]): string | undefined {
  const previews = options.flatMap(({ label, preview }) => (preview ? `${label}:\n${preview}` : []));
  return previews.join('\n\n') || undefined;
}
