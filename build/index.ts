/**
 * What the packager asks before anything reaches the people who install it.
 *
 *   afterSign.ts       is the signed program whole? Start here
 *   verifyArtifact.ts  is what was made from it more than a stub?
 *
 * bundleLayout.ts says where everything lies in a bundle, and what has to lie beside the archive. The packager calls
 * these two, and nothing else imports them.
 */
export { afterSign } from './afterSign';
export { verifyArtifact } from './verifyArtifact';
