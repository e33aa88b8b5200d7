import { DESIGN_CAPTURE_MESSAGE_TYPE } from '../../../../shared/types/designFrames';

/**
 * Runs ahead of a prototype's own scripts. Links that lead away do nothing: there is only this one page, and no way
 * back to it. When the page above asks, it answers with the document as it looks at that
 * moment: what was typed, chosen and painted is in none of its markup.
 */
export const DESIGN_CAPTURE_SCRIPT_TAG = `<script>(() => {
  document.currentScript.remove();
  const pageOf = (url) => url.split(/[?#]/)[0];
  navigation.addEventListener('navigate', (event) => {
    const { sameDocument, url } = event.destination;
    if (!sameDocument && pageOf(url) !== pageOf(location.href)) event.preventDefault();
  });
  const freeze = () => {
    const root = document.documentElement;
    const copy = root.cloneNode(true);
    const copies = [...copy.querySelectorAll('*')];
    [...root.querySelectorAll('*')].forEach((element, index) => {
      const frozen = copies[index];
      for (const { name } of [...frozen.attributes]) if (name.startsWith('on')) frozen.removeAttribute(name);
      if (element instanceof HTMLCanvasElement) {
        const picture = document.createElement('img');
        for (const { name, value } of element.attributes) picture.setAttribute(name, value);
        try { picture.src = element.toDataURL(); } catch {}
        frozen.replaceWith(picture);
      } else if (element instanceof HTMLInputElement) {
        frozen.toggleAttribute('checked', element.checked);
        if (element.type !== 'file') frozen.setAttribute('value', element.value);
      } else if (element instanceof HTMLTextAreaElement) frozen.textContent = element.value;
      else if (element instanceof HTMLOptionElement) frozen.toggleAttribute('selected', element.selected);
    });
    return (document.doctype ? '<!doctype html>' : '') + copy.outerHTML;
  };
  addEventListener('message', ({ source, data }) => {
    if (source !== parent || data?.type !== '${DESIGN_CAPTURE_MESSAGE_TYPE}') return;
    if (document.readyState === 'loading') return; // it asks again
    parent.postMessage({ type: '${DESIGN_CAPTURE_MESSAGE_TYPE}', html: freeze() }, '*');
  });
})()</script>`;
