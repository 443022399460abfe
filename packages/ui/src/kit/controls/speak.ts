/** A reader hears only what changes in a region that it knows already, and the same words only after others. */
const PAUSE_MS = 150;

let region: HTMLElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Apart from the page's text, where the words stand already: they are neither found nor copied twice. */
function makeRegion(): HTMLElement {
  const host = document.body.appendChild(document.createElement('div'));
  host.style.cssText = 'position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%)';
  const made = document.createElement('p');
  made.role = 'status';
  return host.attachShadow({ mode: 'closed' }).appendChild(made);
}

/** Tells those who use a screen reader what others see. */
export function speak(words: string): void {
  region ??= makeRegion();
  region.textContent = '';
  clearTimeout(timer);
  timer = setTimeout(() => {
    region!.textContent = words;
  }, PAUSE_MS);
}
