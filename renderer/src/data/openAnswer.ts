/** What an answer brings once its refusals are gone: they reject. */
export type Opened<Answer> = Answer extends { success: false } | { ok: false }
  ? never
  : Answer extends { success: true }
    ? Exclude<keyof Answer, 'success' | 'data'> extends never
      ? DataOf<Answer>
      : Answer
    : Answer;

type DataOf<Answer> = Answer extends { data?: infer Data } ? Data : undefined;

/** The refusals among the answers of a request. */
export type Refused<Answer> = Extract<Answer, { success: false } | { ok: false }>;

/**
 * A request that was refused with data, whichever form it has: {`success` false, `error`}, a `FeatureAnswer`, or `ok`
 * false with a sentence or only a code.
 */
export class RefusedRequest extends Error {
  override readonly name = 'RefusedRequest';
  /** The kind of refusal, where the answer tells it. */
  readonly reason: string | undefined;

  constructor(readonly answer: object) {
    const { success, message, error, reason, code } = answer as Record<string, unknown>;
    const sentence = success === false ? error : message;
    super(typeof sentence === 'string' ? sentence : '');
    const kind = [reason, code, success === false ? undefined : error].find((one) => typeof one === 'string');
    this.reason = kind as string | undefined;
  }
}

/** The data of an answer. A refusal is thrown. */
export function openAnswer<Answer>(answer: Answer): Opened<Answer> {
  return open(answer) as Opened<Answer>;
}

function open(answer: unknown): unknown {
  if (typeof answer !== 'object' || answer === null) return answer;
  const { success, ok, data, ...more } = answer as Record<string, unknown>;
  if (success === false || ok === false) throw new RefusedRequest(answer);
  return success === true && Object.keys(more).length === 0 ? data : answer;
}
