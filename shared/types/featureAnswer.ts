/**
 * How a change answers whose refusals the person should read as they stand: with its result beside `ok`, or with the
 * code of what went wrong and a sentence about it. In the page such a refusal rejects, like every other one.
 */
export type FeatureAnswer<Result extends object = object, Code extends string = string> =
  ({ ok: true } & Result) | FeatureRefusal<Code>;

export interface FeatureRefusal<Code extends string = string> {
  ok: false;
  error: Code;
  message: string;
}
