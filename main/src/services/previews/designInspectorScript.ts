/*
 * Builds the inline script tag that goes into a frozen prototype document, as text kept in a
 * template and completed per document. In the browser, pointer, focus and key events lead to
 * `point` or `pick`, which post a stack of elements to the parent page. In the other direction, a
 * marks message from the parent runs `show`, which looks up each anchor with `find`, draws pins
 * and rings, and posts back the ids it could not place. `place` reads `marks` and `pointedAt` to
 * move the shapes along on scroll and resize.
 */
import {
  DESIGN_INSPECT_MESSAGE_TYPE,
  DESIGN_MARKS_MESSAGE_TYPE,
} from '../../../../shared/types/designFrames';

/**
 * Stands where the nonce goes until a document is served. The template is evaluated once, when
 * this module loads, and still holds this text afterwards, so one string serves for any number of
 * documents. The text must occur nowhere in the script but in the nonce attribute, as each
 * occurrence is replaced. The same evaluation fills in the two message types and turns `\\s` into
 * the `\s` that the browser's regular expression needs. Code inside the template joins its strings
 * with `+`, because a backtick would end the template and a dollar sign with a brace would be
 * filled in here.
 */
export const DESIGN_INSPECTOR_NONCE_PLACEHOLDER = '__HALVORAN_INSPECTOR_NONCE__';

/**
 * The only script of a frozen prototype. It tells the page above which element a person points at or picks, innermost
 * first, and draws the pins of their comments over the document without moving anything in it.
 */
export const DESIGN_INSPECTOR_SCRIPT_TEMPLATE = `<script nonce="${DESIGN_INSPECTOR_NONCE_PLACEHOLDER}">(() => {
  document.currentScript.remove();
  const LONGEST_LABEL = 60;
  const BLUE = '#26479c';
  const post = (event, more) => parent.postMessage({ type: '${DESIGN_INSPECT_MESSAGE_TYPE}', event, ...more }, '*');

  const beginningOf = (element) => {
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    let beginning = '';
    while (beginning.length <= LONGEST_LABEL && texts.nextNode()) {
      if (!texts.currentNode.parentElement.closest('style')) beginning += ' ' + texts.currentNode.data.trim();
    }
    return beginning;
  };
  const labelOf = (element) => {
    const named = ['aria-label', 'alt', 'placeholder', 'title'].map((name) => element.getAttribute(name));
    const text = (named.find(Boolean) ?? beginningOf(element)).replace(/\\s+/g, ' ').trim();
    return text.length > LONGEST_LABEL ? text.slice(0, LONGEST_LABEL - 1) + '…' : text || null;
  };
  const stackOf = (element) => {
    const stack = [];
    for (let rung = element; rung && rung !== document.documentElement; rung = rung.parentElement) {
      stack.push({ tag: rung.localName, designId: rung.getAttribute('data-design-id') || null, label: labelOf(rung) });
    }
    return stack;
  };
  const find = ({ ancestorStack, pickedIndex }) => {
    const rungs = ancestorStack.slice(pickedIndex);
    const named = rungs.find(({ designId }) => designId);
    const place = named
      ? [...document.querySelectorAll('[data-design-id]')].find((each) => each.getAttribute('data-design-id') === named.designId)
      : document.body;
    if (!place || named === rungs[0] || rungs[0].tag === 'body') return place;
    return [...place.getElementsByTagName(rungs[0].tag)].find((each) => labelOf(each) === rungs[0].label);
  };

  const host = document.createElement('div');
  host.style.cssText = 'all: initial; position: fixed; inset: 0; z-index: 2147483647; pointer-events: none';
  const layer = host.attachShadow({ mode: 'closed' });
  const draw = (style) => {
    const shape = document.createElement('div');
    shape.style.cssText = 'position: fixed; box-sizing: border-box; ' + style;
    layer.append(shape);
    return shape;
  };
  const surround = (box, element, margin) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left - margin, top - margin];
    box.style.inset = y + 'px auto auto ' + x + 'px';
    box.style.width = width + 2 * margin + 'px';
    box.style.height = height + 2 * margin + 'px';
  };
  const hoverBox = draw('border: 1px solid ' + BLUE + '; background: rgb(38 71 156 / .12); border-radius: 4px');
  hoverBox.style.display = 'none';

  let pointedAt = null;
  const point = (element) => {
    const target = element === document.documentElement ? document.body : element;
    if (target === pointedAt) return;
    pointedAt = target;
    hoverBox.style.display = target ? 'block' : 'none';
    if (target) surround(hoverBox, target, 0);
    post('hover', { stack: target ? stackOf(target) : [] });
  };
  const pick = (element) => {
    const target = element === document.documentElement ? document.body : element;
    post('pick', { stack: stackOf(target) });
  };

  let marks = [];
  const place = () => {
    for (const { element, pin, ring } of marks) {
      const { right, top, left, width } = element.getBoundingClientRect();
      const x = Math.max(left, Math.min(right, innerWidth - 4)) - Math.min(width, 16);
      pin.style.inset = Math.max(2, top - 10) + 'px auto auto ' + Math.max(2, x) + 'px';
      if (ring) surround(ring, element, 3);
    }
    if (pointedAt) surround(hoverBox, pointedAt, 0);
  };
  const show = (wanted) => {
    for (const { pin, ring } of marks) {
      pin.remove();
      ring?.remove();
    }
    const found = wanted.map((mark) => ({ ...mark, element: find(mark.anchor) }));
    marks = found.filter(({ element }) => element).map(({ element, label, isOpen }) => {
      const ring = isOpen ? draw('border: 2px solid ' + BLUE + '; border-radius: 10px') : null;
      const pin = draw('width: 20px; height: 20px; border-radius: 50% 50% 50% 3px; background: ' + BLUE +
        '; color: #fffdf8; font: 700 11px/20px system-ui, sans-serif; text-align: center; box-shadow: 0 0 0 2px #fffdf8');
      pin.textContent = label;
      return { element, pin, ring };
    });
    place();
    post('marked', { lostIds: found.filter(({ element }) => !element).map(({ id }) => id) });
  };

  const stop = (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener('pointermove', ({ target }) => point(target), true);
  document.documentElement.addEventListener('pointerleave', () => point(null));
  document.addEventListener('focusin', ({ target }) => point(target), true);
  document.addEventListener('click', (event) => {
    stop(event);
    pick(event.target);
  }, true);
  document.addEventListener('submit', stop, true);
  // For those without a mouse: from element to element, and Enter for the one that is marked.
  const step = (by) => {
    const places = [...document.body.querySelectorAll('[data-design-id], h1, h2, h3, p, li, img, button, a, input')]
      .filter((element) => element.checkVisibility());
    const next = places[places.indexOf(pointedAt) + by] ?? places[0];
    next?.scrollIntoView({ block: 'nearest' });
    if (next) point(next);
  };
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') pick(pointedAt ?? document.body);
    if (event.key === 'j') step(1);
    if (event.key === 'k') step(-1);
    if (event.key === 'Escape') post('leave');
    // Tab and the keys that scroll go their way; any other would act on the page.
    if (event.key.length === 1 ? event.key !== ' ' : event.key === 'Enter') stop(event);
  }, true);
  addEventListener('scroll', place, true);
  addEventListener('resize', place);
  addEventListener('message', ({ source, data }) => {
    if (source === parent && data?.type === '${DESIGN_MARKS_MESSAGE_TYPE}') show(data.marks);
  });
  addEventListener('DOMContentLoaded', () => {
    document.documentElement.append(host);
    post('ready');
  });
})()</script>`;

/** The nonce has to be that of the answer's header, or the script does not run. */
export function renderDesignInspectorScriptTag(nonce: string): string {
  // The template itself stays unchanged: nonce `ab12` gives a new string with the attribute
  // `nonce="ab12"`. The value goes in without escaping, and `$` has a meaning of its own in a
  // replacement string, so it has to be free of quotes and dollar signs, as the 32 hex digits from
  // `hostComment` are. That method puts the tag ahead of the page's content, where no body is
  // parsed yet, which is why the script waits for DOMContentLoaded before it attaches its layer
  // and posts `ready`. Marks that arrive earlier may be reported as lost, since `find` meets only
  // elements already parsed.
  return DESIGN_INSPECTOR_SCRIPT_TEMPLATE.replaceAll(DESIGN_INSPECTOR_NONCE_PLACEHOLDER, nonce);
}
