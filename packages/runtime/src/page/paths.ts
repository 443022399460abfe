import { own } from '../codec/index.ts';
import type { Ipc } from './channel.ts';
import { afterThePage, isTextField } from './keys.ts';
import { shared } from './link.ts';

/** The local path of a file that was dropped or picked; an empty text when it has none. */
export const pathFor = (file: File): string => shared().paths.get(file) ?? '';

/**
 * Only the runtime can find a file's path, and it takes a moment, while `pathFor` answers at once. So drops and
 * picks are held back until the paths are known, and reach the page then.
 */
export function learnPaths(ipc: Ipc): void {
  let count = 0;
  const learn = async (files: File[]) => {
    const id = String(++count);
    shared().asked.set(id, files);
    try {
      const paths = (await ipc.invoke(own.paths, id)) as string[];
      files.forEach((file, index) => void shared().paths.set(file, paths[index] ?? ''));
    } finally {
      shared().asked.delete(id);
    }
  };

  const holdBack = (event: Event, files: File[], repeat: () => void) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    learn(files).catch(reportError).finally(repeat);
  };

  addEventListener(
    'drop',
    (event) => {
      const { target, dataTransfer } = event;
      if (!event.isTrusted || !dataTransfer || dataTransfer.files.length === 0) return;
      const files = [...dataTransfer.files];
      const again = new DataTransfer();
      for (const file of files) again.items.add(file);
      for (const type of dataTransfer.types) if (type !== 'Files') again.setData(type, dataTransfer.getData(type));
      const { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey } = event;
      const place = { clientX, clientY, screenX, screenY, altKey, ctrlKey, metaKey, shiftKey };
      const copy = () =>
        new DragEvent('drop', { ...place, bubbles: true, cancelable: true, composed: true, dataTransfer: again });
      holdBack(event, files, () => target?.dispatchEvent(copy()));
    },
    true,
  );

  for (const type of ['input', 'change'] as const)
    addEventListener(
      type,
      (event) => {
        const { target } = event;
        if (!event.isTrusted || !(target instanceof HTMLInputElement) || target.type !== 'file') return;
        const files = [...(target.files ?? [])];
        if (files.every((file) => shared().paths.has(file))) return;
        holdBack(event, files, () => target.dispatchEvent(new Event(type, { bubbles: true, composed: true })));
      },
      true,
    );

  // A file that nobody takes would open as a page.
  afterThePage('dragover', (event) => {
    if (event.defaultPrevented || isTextField(event.target)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
  afterThePage('drop', (event) => {
    if (event.dataTransfer?.files.length) event.preventDefault();
  });
}
