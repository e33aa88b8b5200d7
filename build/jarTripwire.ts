/*
 * Looks for `.jar` files below the unpacked folder and names them in the log. scanForJars returns
 * nothing, so what it finds cannot fail the bundle by itself.
 */
import { existsSync } from 'node:fs';
import { listFiles } from './bundleFiles';

export function collectJarsRecursively(folder: string): string[] {
  return listFiles(folder).filter((file) => file.endsWith('.jar'));
}

const RULE = '='.repeat(60);

/** Warns of archives that may carry unsigned native code. Changes nothing: the bundle is sealed. */
export function scanForJars(unpacked: string): void {
  console.log(`AfterSign: scanning ${unpacked}`);
  // listFiles would answer an empty list here, too. Asking first lets the log tell a missing
  // folder from one without JARs.
  if (!existsSync(unpacked)) {
    console.log('AfterSign: no unpacked folder found, nothing to scan');
    return;
  }
  const jars = collectJarsRecursively(unpacked);
  if (jars.length === 0) {
    console.log('AfterSign: no JAR files found, as expected');
    return;
  }
  const lines = [
    RULE,
    `WARNING — ${jars.length} JAR file(s) found in the signed app bundle:`,
    ...jars.map((jar) => `  ${jar}`),
    'JARs can carry unsigned native code, which fails notarisation or trips Gatekeeper.',
    'Do not delete them here: the bundle is signed, and without a sealed file its signature is void.',
    'Keep them out of the package before it is signed, or sign the native code in them.',
    RULE,
  ];
  // One call for each line puts the prefix before all of them.
  for (const line of lines) console.warn(`AfterSign: ${line}`);
}
