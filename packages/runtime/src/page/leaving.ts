import { own } from '../codec/index.ts';
import type { Channel } from './channel.ts';

/**
 * Messages sent while a page is torn down are partly lost. So the page is told beforehand that it goes, says its
 * last words while it still stands, and is closed or loaded anew when they have been answered.
 */
export function leaveInOrder(channel: Channel): void {
  let left = false;

  const sayLastWords = async () => {
    left = true;
    const quiet = channel.quiet();
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => 'hidden' });
    Object.defineProperty(document, 'hidden', { configurable: true, get: () => true });
    dispatchEvent(new PageTransitionEvent('pagehide'));
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
    await quiet;
  };

  channel.on(own.leave, async () => {
    await sayLastWords();
    channel.send(own.left);
  });

  // The page has said everything; its real end must not make it say it twice.
  const silence = (event: Event) => {
    if (left && event.isTrusted) event.stopImmediatePropagation();
  };
  addEventListener('pagehide', silence, true);
  addEventListener('visibilitychange', silence, true);

  // Holds the window's own close button: the runtime answers the question and decides.
  addEventListener('beforeunload', (event) => {
    if (!left) event.preventDefault();
  });

  navigation.addEventListener('navigate', (event) => {
    if (left || event.navigationType !== 'reload' || !event.cancelable) return;
    event.preventDefault();
    sayLastWords().then(() => location.reload());
  });
}
