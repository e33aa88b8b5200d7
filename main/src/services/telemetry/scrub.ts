/** Decides which error events may leave this computer, and takes out of them what must stay. */
import type { Breadcrumb, ErrorEvent, StackFrame } from '@sentry/core';
import { redactHomePath, redactSecrets } from '../../../../shared/utils/redaction';

/** The event as it may be sent, or null when it tells of nothing that went wrong. */
export function scrubOutgoingEvent(event: ErrorEvent): ErrorEvent | null {
  if (isBenignStreamWriteEpipe(event) || isDeliberateProcessTermination(event)) return null;
  return scrubSentryEvent(tagCrashSource(event));
}

/** Somebody closed the console or a child process while we were still writing to it. */
export function isBenignStreamWriteEpipe(event: ErrorEvent): boolean {
  return (event.exception?.values ?? []).some(
    ({ value, stacktrace }) =>
      value?.includes('EPIPE') &&
      stacktrace?.frames?.some(({ function: name }) => name === 'Writable.write' || name === 'Socket._write'),
  );
}

/** A process that we ended ourselves, or that was done. */
export function isDeliberateProcessTermination({ platform, tags }: ErrorEvent): boolean {
  const reason = tags?.['exit.reason'];
  return platform === 'native' && (reason === 'killed' || reason === 'clean-exit');
}

/** Tells lost processes, failures that nobody caught and handled ones apart. */
export function tagCrashSource(event: ErrorEvent): ErrorEvent {
  const isUncaught = event.exception?.values?.some(({ mechanism }) => mechanism?.handled === false);
  const source = event.platform === 'native' ? 'lost-process' : isUncaught ? 'uncaught' : 'handled';
  return { ...event, tags: { ...event.tags, crash_source: source } };
}

export function scrubSentryEvent(event: ErrorEvent): ErrorEvent {
  const { extra: _extra, server_name: _serverName, user: _user, ...kept } = event;
  return {
    ...kept,
    ...(event.message && { message: redact(event.message) }),
    ...(event.exception && {
      exception: {
        values: event.exception.values?.map(({ value, stacktrace, ...exception }) => ({
          ...exception,
          value: value && redact(value),
          stacktrace: stacktrace && { ...stacktrace, frames: stacktrace.frames?.map(scrubFrame) },
        })),
      },
    }),
  };
}

function scrubFrame({ vars: _variables, ...frame }: StackFrame): StackFrame {
  return {
    ...frame,
    ...(frame.filename && { filename: redactHomePath(frame.filename) }),
    ...(frame.abs_path && { abs_path: redactHomePath(frame.abs_path) }),
  };
}

/** What is printed may hold source code and prompts. */
export function scrubBreadcrumb(breadcrumb: Breadcrumb): Breadcrumb | null {
  if (breadcrumb.category === 'console') return null;
  if (!breadcrumb.message) return breadcrumb;
  return { ...breadcrumb, message: redactHomePath(breadcrumb.message) };
}

function redact(text: string): string {
  return redactSecrets(redactHomePath(text));
}
