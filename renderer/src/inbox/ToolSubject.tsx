/** What a tool is to get, whole. Lines that it adds or takes away stand out. */
export function ToolSubject({ text }: { text: string }) {
  return (
    <pre className="subject" tabIndex={0}>
      {text.split('\n').map((line, index) => (
        // The lines of one text keep their places.
        <span key={index} className={lookOf(line)}>
          {line}
          {'\n'}
        </span>
      ))}
    </pre>
  );
}

function lookOf(line: string): string | undefined {
  if (line.startsWith('+ ')) return 'added';
  return line.startsWith('− ') ? 'removed' : undefined;
}
