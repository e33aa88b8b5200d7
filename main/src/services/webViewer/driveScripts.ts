/** What an agent does in a page, as scripts. They are no input of a person, and count as none. */

/** The functions are sent as text, so they use nothing from outside themselves. */
const call = (work: (...args: never[]) => unknown, ...args: unknown[]): string =>
  `(${work})(${args.map((arg) => JSON.stringify(arg)).join()})`;

export const clickScript = (selector: string): string => call(click, selector);
export const typeScript = (selector: string, text: string): string => call(type, selector, text);
/** Cut where it is made, so that a huge page does not travel. One character more tells that it was longer. */
export const textScript = (longest: number): string => call(readText, longest + 1);
export const domScript = (longest: number): string => call(readDom, longest + 1);

/** Part of the script itself: a page may forbid its own scripts to make new ones of texts. A promise is waited for. */
export const evalScript = (expression: string, longest: number): string =>
  `(async () => (${clipValue})(await (${expression}\n), ${longest}))()`;

export interface DriveAnswer {
  ok: boolean;
  error?: string;
}

export type EvalAnswer = { value: unknown } | { cut: string };

function click(selector: string): DriveAnswer {
  const element = document.querySelector(selector);
  if (!element) return { ok: false, error: 'element_not_found' };
  element.scrollIntoView({ block: 'center', inline: 'center' });
  const { left, top, width, height } = element.getBoundingClientRect();
  const place = { clientX: left + width / 2, clientY: top + height / 2 };
  const common = { bubbles: true, cancelable: true, composed: true, button: 0, view: window, ...place };
  element.dispatchEvent(new PointerEvent('pointerdown', common));
  element.dispatchEvent(new MouseEvent('mousedown', common));
  if ('focus' in element) (element as HTMLElement).focus();
  element.dispatchEvent(new PointerEvent('pointerup', common));
  element.dispatchEvent(new MouseEvent('mouseup', common));
  if ('click' in element) (element as HTMLElement).click();
  else element.dispatchEvent(new MouseEvent('click', common));
  return { ok: true };
}

function type(selector: string, text: string): DriveAnswer {
  const element = document.querySelector(selector);
  if (!element) return { ok: false, error: 'element_not_found' };
  if ('focus' in element) (element as HTMLElement).focus();
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const own = element instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
    // Frameworks watch the element's own setter, and would take the change for theirs.
    const setter = Object.getOwnPropertyDescriptor(own.prototype, 'value')?.set;
    if (setter) setter.call(element, text);
    else element.value = text;
    element.dispatchEvent(new Event('input', { bubbles: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
    return { ok: true };
  }
  if (element instanceof HTMLElement && element.isContentEditable) {
    getSelection()?.selectAllChildren(element);
    document.execCommand('insertText', false, text);
    return { ok: true };
  }
  return { ok: false, error: 'element_not_editable' };
}

const readText = (longest: number): string => (document.body?.innerText ?? '').slice(0, longest);

const readDom = (longest: number): string => document.documentElement.outerHTML.slice(0, longest);

function clipValue(value: unknown, longest: number): EvalAnswer {
  let text: string | undefined;
  try {
    text = JSON.stringify(value ?? null);
  } catch {
    // It holds itself, or a number that is too large for JSON.
  }
  text ??= JSON.stringify(String(value));
  return text.length <= longest ? { value: JSON.parse(text) } : { cut: text.slice(0, longest) };
}
