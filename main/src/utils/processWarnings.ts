/** A deprecation says only what is deprecated; the first frames say who used it. */
const DEPRECATION_STACK_FRAMES = 6;

export interface ProcessWarning {
  name: string;
  message: string;
  code?: string;
  detail?: string;
  stack?: string;
}

/** The text for the log of a warning that Node gave about this process. */
export function formatProcessWarning(warning: ProcessWarning, pid: number): string {
  const code = warning.code ? ` [${warning.code}]` : '';
  const lines = [`(node:${pid})${code} ${warning.name}: ${warning.message}`];
  if (warning.detail) lines.push(warning.detail);
  if (warning.name === 'DeprecationWarning') {
    const frames = (warning.stack ?? '').split('\n').filter((line) => line.trimStart().startsWith('at '));
    lines.push(...frames.slice(0, DEPRECATION_STACK_FRAMES));
  }
  return lines.join('\n');
}
