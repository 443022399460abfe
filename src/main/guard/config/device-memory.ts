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

  function save(changed: Memory): void {
    memory = changed;
    try {
      saveFileNow(file(), JSON.stringify(changed));
    } catch (error) {
      // The worst that follows is a question too many after the next start.
      console.warn('[guard]', (error as Error).message);
    }
  }

  function load(): Memory {
    let text: string;
    try {
      text = readFileSync(file(), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return content.nothing;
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

  return { current: (): Memory => (memory ??= load()), save };
}
