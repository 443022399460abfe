import { isRecord, parseJson } from '@lumivane/core/formats';

/** Takes decoded text. Blank lines are dropped, and so is one whose unfinished part outgrows `limit`. */
export function createLineSplitter(onLine: (line: string) => void, limit = 8 * 1024 * 1024) {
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
      if (pending.length > limit) [pending, skipping] = ['', true];
    },
    end: (): void => finish(''),
  };
}

/** Null for anything but a JSON object, such as a shell's stray words. */
export function parseLine(line: string): Record<string, unknown> | null {
  const value = parseJson(line);
  return isRecord(value) ? value : null;
}
