import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { saveFileNow, setAside } from '../../save/index.ts';

interface Content<Memory> {
  /** In the data folder, which no copied library brings along. */
  file: string;
  /** Null for what is no such memory; may throw. */
  read(stored: Record<string, unknown>): Memory | null;
  nothing: Memory;
  /** Where this device has not begun to remember yet. */
  first(): Memory;
}

/** What people have chosen on this device. Where that can't be read, nothing counts as chosen. */
export function deviceMemory<Memory extends object>(content: Content<Memory>) {
  const file = () => join(getFolder('userData'), content.file);
  let memory: Memory | undefined;
  /** The file holds choices that are not known here. Nothing replaces it before the next start. */
  let isMissed = false;

  function save(changed: Memory): void {
    memory = changed;
    if (isMissed) return;
    try {
      saveFileNow(file(), JSON.stringify(changed));
    } catch (error) {
      // The worst that follows is a question too many after the next start.
      console.warn('[guard]', (error as Error).message);
    }
  }

  function load(): Memory {
    let text: string;
    isMissed = false;
    try {
      text = readFileSync(file(), 'utf8');
    } catch (error) {
      isMissed = (error as NodeJS.ErrnoException).code !== 'ENOENT';
      if (isMissed) return content.nothing;
      const first = content.first();
      // At once, or chats that work from now on would count as earlier ones after the next start.
      save(first);
      return first;
    }
    try {
      const stored = content.read(JSON.parse(text));
      if (stored) return stored;
    } catch {}
    setAside(file());
    return content.nothing;
  }

  function current(): Memory {
    if (memory) return memory;
    const loaded = load();
    // What can't be read just now is looked for again.
    if (!isMissed) memory = loaded;
    return loaded;
  }

  return { current, save };
}
