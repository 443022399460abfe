import { type RefObject, useEffect, useRef } from 'react';
import { hasOpenLayer } from '../../kit/controls/index.ts';
import { keyName } from '../../kit/shortcuts/index.ts';
import { useSplitStore } from '../reading/index.ts';

/**
 * ⌘F searches what a reader shows, since the browser's own search would cover the whole page. In split reading it is
 * the reader with the focus that takes the key.
 */
export function useSearchKey(reader: RefObject<HTMLElement | null>, pane: string | undefined, open: () => void): void {
  const latest = useRef(open);
  latest.current = open;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented || keyName(event) !== 'F' || event.shiftKey || event.altKey) return;
      if (!event.ctrlKey && !event.metaKey) return;
      const isCurrent = pane === undefined || useSplitStore.getState().focus === pane;
      if (!reader.current?.contains(document.activeElement) && (!isCurrent || hasOpenLayer())) return;
      event.preventDefault();
      latest.current();
      // One that is open already.
      reader.current?.querySelector<HTMLInputElement>('.read-search:not([hidden]) input')?.select();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [reader, pane]);
}
