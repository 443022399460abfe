import type { Terminal } from '@xterm/xterm';

const BLINK_MS = 600;

/**
 * Blinks the cursor of the terminal that has the keys. The emulator's own way is an animation, for which the browser
 * makes sixty frames a second, and each echo waits for one of them.
 */
export function blinkCursor(term: Terminal, host: HTMLElement): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  let hidden: Element | null = null;
  const hasKeys = () => host.contains(document.activeElement);
  const show = () => {
    hidden?.classList.add('xterm-cursor');
    hidden = null;
  };
  const blink = () => {
    if (hidden || !hasKeys()) {
      if (!hasKeys()) clearInterval(timer);
      return show();
    }
    hidden = host.querySelector('.xterm-cursor');
    hidden?.classList.remove('xterm-cursor');
  };
  const begin = () => {
    clearInterval(timer);
    show();
    if (hasKeys()) timer = setInterval(blink, BLINK_MS);
  };
  host.addEventListener('focusin', begin);
  term.onRender(begin);
}
