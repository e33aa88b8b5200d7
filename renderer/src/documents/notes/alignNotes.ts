/** Puts each note beside what it is about, or as close below as those before it allow. */
export function alignNotes(text: HTMLElement | null, margin: HTMLElement | null): void {
  if (!text || !margin) return;
  const origin = margin.getBoundingClientRect().top;
  let end = 0;
  for (const note of margin.querySelectorAll<HTMLElement>('[data-about]')) {
    const place = text.querySelector(`.end[data-note="${CSS.escape(note.dataset.about ?? '')}"]`);
    const top = Math.max(end, place ? place.getBoundingClientRect().top - origin : end);
    note.style.marginTop = `${top - end}px`;
    end = top + note.offsetHeight;
  }
}
