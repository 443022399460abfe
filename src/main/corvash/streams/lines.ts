import { isRecord, parseJson } from '@lumivane/core/formats';

/** Takes decoded text. Blank lines are dropped, and so is one that outgrows `limit`: `onDropped` gets its beginning. */
export function createLineSplitter(
  onLine: (line: string) => void,
  limit = 8 * 1024 * 1024,
  onDropped?: (head: string) => void,
) {
  let pending = '';
  let skipping = false;

  function finish(rest: string): void {
    const line = skipping ? '' : pending + rest;
    [pending, skipping] = ['', false];
    if (/\S/.test(line)) onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
  }

  return {
    push(chunk: string): void {
      let from = 0;
      for (let to = chunk.indexOf('\n'); to >= 0; to = chunk.indexOf('\n', from)) {
        finish(chunk.slice(from, to));
        from = to + 1;
      }
      pending += chunk.slice(from);
      if (pending.length <= limit) return;
      if (!skipping) onDropped?.(pending.slice(0, 300));
      [pending, skipping] = ['', true];
    },
    end: (): void => finish(''),
  };
}

/** Null for anything but a JSON object, such as a shell's stray words. */
export function parseLine(line: string): Record<string, unknown> | null {
  const value = parseJson(line);
  return isRecord(value) ? value : null;
}
