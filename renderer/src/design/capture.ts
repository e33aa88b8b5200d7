import { z } from 'zod';
import { DESIGN_CAPTURE_MESSAGE_TYPE } from '../../../shared/types/designFrames';

const ASK_AGAIN_MS = 200;
const PATIENCE_MS = 4000;

const captured = z.object({ type: z.literal(DESIGN_CAPTURE_MESSAGE_TYPE), html: z.string() });

/** The document of a running page as it looks now. Rejects when the page does not answer, as one that hangs. */
export function captureFrame(frame: HTMLIFrameElement | null): Promise<string> {
  return new Promise((resolve, reject) => {
    // What is asked before the page is loaded, nobody hears.
    const ask = () => frame?.contentWindow?.postMessage({ type: DESIGN_CAPTURE_MESSAGE_TYPE }, '*');
    const asking = setInterval(ask, ASK_AGAIN_MS);
    const stop = () => {
      clearInterval(asking);
      clearTimeout(patience);
      removeEventListener('message', listen);
    };
    const listen = ({ source, data }: MessageEvent) => {
      const answer = source === frame?.contentWindow ? captured.safeParse(data) : undefined;
      if (!answer?.success) return;
      stop();
      resolve(answer.data.html);
    };
    const patience = setTimeout(() => {
      stop();
      reject(new Error('The page does not answer.'));
    }, PATIENCE_MS);
    addEventListener('message', listen);
    ask();
  });
}

const ACTIVE = 'script, iframe, frame, object, embed, base, link, meta[http-equiv]';
const ADDRESSES = ['href', 'xlink:href', 'src', 'action', 'formaction'];

/** The document without anything that acts. The frame in which it is shown would not let it act either. */
export function stillDocument(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const element of page.querySelectorAll(ACTIVE)) element.remove();
  for (const element of page.querySelectorAll('*')) {
    for (const { name, value } of [...element.attributes]) {
      const isScript = ADDRESSES.includes(name) && /^\s*javascript:/i.test(value);
      if (name.startsWith('on') || isScript) element.removeAttribute(name);
    }
  }
  return (page.doctype ? '<!doctype html>' : '') + page.documentElement.outerHTML;
}
