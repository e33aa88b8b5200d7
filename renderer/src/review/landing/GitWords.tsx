import { Button } from '../../components/basics/Button';
import { attempt, showToast } from '../../overlays/toastMessages';

/** What git said, word for word, behind a sentence of ours. */
export function GitWords({ title, words }: { title?: string; words: string }) {
  const copy = () =>
    attempt(async () => {
      await navigator.clipboard.writeText(words);
      showToast({ text: 'Copied.' });
    });
  return (
    <div className="git-words" role={title && 'alert'}>
      {title && <p>{title}</p>}
      <details>
        <summary>Details</summary>
        {/* It scrolls, so the keyboard must reach it. */}
        <pre tabIndex={0}>{words}</pre>
        <Button look="bare" isSmall onClick={() => copy()}>
          Copy
        </Button>
      </details>
    </div>
  );
}
