import { memo, type ReactElement, type ReactNode } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { type MarkedPassage, markPassages } from '../../documents/notes/passages';
import { inksOf } from '../../review/text/colours';
import { Inked } from '../../review/text/Inked';
import { Mark } from '../basics/Mark';

interface MarkdownProps {
  text: string;
  /** What notes are about. */
  marks?: readonly MarkedPassage[];
}

/**
 * Text that an agent wrote. It is not trusted: raw HTML stays text, pictures are named instead of fetched,
 * and links lead only to web addresses, which open in the person's own browser.
 */
export const Markdown = memo(function Markdown({ text, marks }: MarkdownProps) {
  return read(text, marks);
});

const read = (text: string, marks?: readonly MarkedPassage[]): ReactElement =>
  ReactMarkdown({
    remarkPlugins: [remarkGfm],
    rehypePlugins: marks && [[markPassages, marks]],
    components: COMPONENTS,
    urlTransform: webAddressOnly,
    children: text,
  });

/** Characters, of all texts together. What is read of them takes several times as much memory. */
const KEPT_LENGTH = 200_000;
/** The one shown last stands last. */
const kept = new Map<string, ReactElement>();
let keptLength = 0;

/** A text that no longer grows. Whoever comes back to it soon does not wait until it is read again. */
export const FinishedMarkdown = memo(function FinishedMarkdown({ text }: { text: string }) {
  const content = kept.get(text) ?? read(text);
  if (!kept.delete(text)) keptLength += text.length;
  kept.set(text, content);
  for (const oldest of kept.keys()) {
    if (keptLength <= KEPT_LENGTH) break;
    kept.delete(oldest);
    keptLength -= oldest.length;
  }
  return content;
});

const webAddressOnly = (address: string) => (/^https?:\/\//i.test(address) ? address : undefined);

const Heading = ({ children }: { children?: ReactNode }) => <p className="heading">{children}</p>;

const CHANGED: Record<string, string> = { '+': 'add-n', '-': 'del-n' };

/** In the colours of its language, where the agent has named one. */
function Code({ className, children }: { className?: string; children?: ReactNode }) {
  const [, language] = /language-(\S+)/.exec(className ?? '') ?? [];
  if (!language || typeof children !== 'string') return <code>{children}</code>;
  const inks = inksOf(children, language);
  return (
    <code className={language === 'markdown' ? 'prose' : undefined}>
      {[...children.matchAll(/.*\n|.+$/g)].map(({ 0: line, index }) => (
        <span key={index} className={language === 'diff' ? CHANGED[line.charAt(0)] : undefined}>
          <Inked text={line} inks={inks.slice(index, index + line.length)} />
        </span>
      ))}
    </code>
  );
}

const COMPONENTS: Components = {
  code: Code,
  // The boxes of a list of things to do.
  input: ({ checked }) => <Mark kind={checked ? 'done' : 'wait'} label={checked ? 'Done' : 'To do'} />,
  a: ({ href, children }) =>
    href ? (
      <a href={href} target="_blank" rel="noreferrer">
        {children}
      </a>
    ) : (
      <span>{children}</span>
    ),
  img: ({ alt }) => <span className="dim">{alt || 'A picture'}</span>,
  pre: ({ children }) => (
    // It scrolls sideways, so the keyboard must reach it.
    <pre className="tail" tabIndex={0}>
      {children}
    </pre>
  ),
  table: ({ children }) => (
    <div className="table" tabIndex={0}>
      <table>{children}</table>
    </div>
  ),
  // Headings of a message say nothing about the order of the screen it stands on.
  h1: Heading,
  h2: Heading,
  h3: Heading,
  h4: Heading,
  h5: Heading,
  h6: Heading,
};
