/** What an agent is asked to look at: how to bring the result up, what to do with it, and what must appear. */
import { z } from 'zod';
import { VERIFICATION_MODALITIES } from './visualVerification';

const filledText = z.string().min(1, 'expected non-empty string');

/** How we know that what was looked at is what was built. */
const attestationSchema = z.discriminatedUnion('kind', [
  z.looseObject({ kind: z.literal('http-endpoint'), urlPath: filledText }),
  z.looseObject({ kind: z.literal('dom-marker'), selector: filledText }),
  z.looseObject({ kind: z.literal('cdp-token'), expression: filledText, expected: filledText }),
  z.looseObject({ kind: z.literal('window-identity'), titlePattern: filledText, app: filledText }),
  z.looseObject({ kind: z.literal('bundle-identity'), bundleId: filledText }),
  z.looseObject({ kind: z.literal('file-identity') }),
  z.looseObject({ kind: z.literal('serve-binding') }),
]);

const RELATIVE_PATH = "expected a non-empty relative path (no leading '/', no '~', no '..' segment)";
const isRelativePath = (path: string) =>
  path !== '' && !/^[/~]/.test(path) && !path.split(/[\\/]/).includes('..');

/** An app on a simulated phone. */
const mobileAppSchema = z.object(
  {
    platform: z.literal('ios-simulator', "expected the string 'ios-simulator'"),
    bundleId: z.string('expected non-empty string').min(1, 'expected non-empty string'),
    scheme: z.string('expected non-empty string').min(1, 'expected non-empty string'),
    productGlob: z.string(RELATIVE_PATH).refine(isRelativePath, RELATIVE_PATH).optional(),
  },
  'expected an object',
);

const verificationTaskSchema = z.object({
  version: z.literal(1),
  summary: z.string(),
  behaviors: z.array(
    z.object({
      id: z.string(),
      description: z.string(),
      expected: z.string(),
      /** It cannot be judged by looking alone. */
      requiresDrive: z.literal(true).optional(),
    }),
  ),
  taskRef: z.string().optional(),
  modality: z.enum(VERIFICATION_MODALITIES).optional(),
  build: z.array(z.string()).optional(),
  serve: z
    .object({
      cmd: z.string(),
      attach: z.literal('cdp').optional(),
      readyWhen: z.object({ urlPath: z.string(), timeoutMs: z.number().optional() }).optional(),
    })
    .optional(),
  attestation: attestationSchema.optional(),
  target: z.object({ url: z.string().optional(), htmlPath: z.string().optional() }).optional(),
  viewports: z.array(z.object({ width: z.number(), height: z.number(), label: z.string() })).optional(),
  app: mobileAppSchema.optional(),
});
export type VerificationTaskV1 = z.infer<typeof verificationTaskSchema>;

/** Keeps what it knows and drops the rest. */
export function parseVerificationTaskV1(
  value: unknown,
): { ok: true; task: VerificationTaskV1 } | { ok: false; error: string } {
  const parsed = verificationTaskSchema.safeParse(value);
  return parsed.success ? { ok: true, task: parsed.data } : { ok: false, error: describe(parsed.error) };
}

/** "<path>: <what was expected>", of the first thing that is wrong. */
function describe({ issues: [issue] }: z.ZodError): string {
  const keys = issue?.path ?? [];
  const path = keys.reduce<string>(
    (before, key) =>
      typeof key === 'number' ? `${before}[${key}]` : before ? `${before}.${String(key)}` : String(key),
    '',
  );
  const expectation = issue?.message.replace(/^Invalid (?:input|option|string): /, '') ?? 'expected a task';
  return `${path || 'task'}: ${expectation}`;
}
