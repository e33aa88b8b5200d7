/** Takes out of a text what must not leave this computer, before it is stored, shown or sent. */

const MARKER = '[REDACTED]';

/** The part that says what kind of secret it was is kept; the secret is whatever follows it. */
const SECRETS: readonly RegExp[] = [
  /(\bsk-ant-)[\w-]+/g,
  /(\bsk-)[\w-]{16,}/g,
  /(\b(?:gh[opsur]|github_pat|glpat|xox[abeprs]|lin_api|lin_oauth|plane_api)[_-])[\w-]{10,}/g,
  /(\bAKIA)[\dA-Z]{16}\b/g,
  /(\bAIza)[\w-]{30,}/g,
  /(\b(?:bearer|basic)\s+)[\w.~+/=-]{8,}/gi,
  /(\beyJ)[\w-]{8,}\.[\w-]+(?:\.[\w-]+)?/g, // a signed web token
  /(:\/\/)[^\s/@]+(?=@)/g, // user and password of an address
  // Also at the end of a variable's name, as in DB_PASSWORD.
  /((?<![a-z\d])(?:(?:api|access|auth|refresh|secret)[ _-]?(?:key|token)|secret|password|passwd|(?<=_)token)["']?\s*[:=]\s*["']?)[^\s"'&,;]{6,}/gi,
  // Nothing but a random token mixes digits and both cases over such a length.
  /()(?<![\w-])(?=[\w-]*\d)(?=[\w-]*[a-z])(?=[\w-]*[A-Z])[\w-]{40,}/g,
];

export function redactSecrets(text: string): string {
  return SECRETS.reduce((kept, secret) => kept.replace(secret, `$1${MARKER}`), text);
}

/** Whoever's home folder it is. A name with spaces is recognised on Windows, where such names are usual. */
export function redactHomePath(text: string): string {
  return text
    .replace(/\b[A-Z]:[\\/]+Users[\\/]+[^\\/:*?"<>|\r\n]+(?=[\\/])/gi, '~')
    .replace(/(?:\b[A-Z]:)?(?<![\\/])[\\/]+(?:Users|home)[\\/]+[^\s\\/:"'`,;()]+/g, '~');
}
