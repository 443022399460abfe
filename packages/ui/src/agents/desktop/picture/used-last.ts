import { newId } from '@lumivane/core/formats';
import { preference } from '../../../kit/preferences/index.ts';

const own = newId();
const last = preference('window-used-last', '');

/** Whether no other window of the application was used after this one. */
export const isUsedLast = (): boolean => last.get() === own || last.get() === '';

/** Counts this window as the one used last, now and each time that it comes to the front. */
export function followUse(onFocus: () => void): () => void {
  const use = () => last.set(own);
  const focused = () => {
    use();
    onFocus();
  };
  const leave = () => last.get() === own && last.set('');
  use();
  window.addEventListener('focus', focused);
  window.addEventListener('pagehide', leave);
  return () => {
    window.removeEventListener('focus', focused);
    window.removeEventListener('pagehide', leave);
  };
}
