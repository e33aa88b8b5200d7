import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { attempt } from '../../overlays/toastMessages';

const SHOWN_FOR_MS = 2000;

interface CopyLineProps {
  text: string;
  label?: string;
  /** Stands for a text that is too long to be seen here. */
  shownAs?: string;
}

/** A line to take elsewhere: a command, an address, a code. */
export function CopyLine({ text, label = 'Copy', shownAs = text }: CopyLineProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), SHOWN_FOR_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    void attempt(async () => {
      await navigator.clipboard.writeText(text);
      setCopied(true);
    });
  const Icon = isCopied ? Check : Copy;
  return (
    <button
      type="button"
      className="copy"
      onClick={copy}
      aria-label={`${isCopied ? 'Copied' : label}: ${shownAs}`}
    >
      <code className="cut">{shownAs}</code>
      <Icon aria-hidden />
    </button>
  );
}
