import type { QuestionAnswer, QuestionPayload } from '../../../../shared/types/questions';

/** In place of a secret that is not stored. */
export const REDACTED = '[redacted]';
const ATTACHMENTS_KEY = '__attachments__';

/** Agents read answers only, so the files that go with one are named in its text. */
export function embedAttachmentsIntoAnswer(answer: QuestionAnswer): QuestionAnswer {
  const { attachments = [], ...rest } = answer;
  if (attachments.length === 0) return answer;
  const block = [
    '\n\n<attachments>',
    'Please look at these files which may provide additional instructions or context:',
    ...attachments,
    '</attachments>',
  ].join('\n');
  const [first] = Object.entries(answer.answers);
  const answers = first
    ? { ...answer.answers, [first[0]]: first[1] + block }
    : { [ATTACHMENTS_KEY]: block.trimStart() };
  return { ...rest, answers };
}

/** The answer as it may be stored. Only the waiting agent gets the real one. */
export function redactSecretAnswers(answer: QuestionAnswer, questions: QuestionPayload[]): QuestionAnswer {
  const secrets = new Set(
    questions.filter(({ isSecret }) => isSecret === true).map(({ question }) => question),
  );
  if (secrets.size === 0) return answer;
  const answers = Object.entries(answer.answers).map(([question, text]) => [
    question,
    secrets.has(question) ? REDACTED : text,
  ]);
  const { annotations } = answer;
  return { answers: Object.fromEntries(answers), ...(annotations !== undefined && { annotations }) };
}

/** What a person has written to somebody who was asked nothing: each answer below its question, where there are several. */
export function answersInText(questions: readonly QuestionPayload[], text: string): QuestionAnswer {
  if (questions.length < 2) return { answers: { [questions[0]?.question ?? '']: text } };
  const begins = questions.map(({ question }) => text.indexOf(`${question}\n`));
  const answers = questions.flatMap(({ question }, index) => {
    const begin = begins[index]!;
    const next = Math.min(...begins.filter((other) => other > begin), text.length);
    return begin < 0 ? [] : [[question, text.slice(begin + question.length, next).trim()]];
  });
  return { answers: Object.fromEntries(answers) };
}

/** The option itself, alone on the answer's first line. Attached files are named below it. */
export function isChosen({ answers }: QuestionAnswer, option: string): boolean {
  return Object.values(answers).some(
    (text) => text.trimStart().split('\n')[0]?.trim().toLowerCase() === option.toLowerCase(),
  );
}

/** In doubt it is none: the plan that goes with it is lost. */
export function isRejection(answer: QuestionAnswer): boolean {
  const decidesElse = Object.values(answer.answers).some((text) => /^\s*(approve|revise)/i.test(text));
  return isChosen(answer, 'Reject') && !decidesElse;
}
