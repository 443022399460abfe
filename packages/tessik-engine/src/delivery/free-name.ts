import { access } from 'node:fs/promises';
import { extname } from 'node:path';

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** The path with its proper ending, and where that name is taken a number: an export never replaces a file. */
export async function freeName(path: string, ending: string): Promise<string> {
  const base = extname(path).toLowerCase() === ending ? path.slice(0, -ending.length) : path;
  for (let number = 1; ; number++) {
    const free = number === 1 ? `${base}${ending}` : `${base} (${number})${ending}`;
    if (!(await exists(free))) return free;
  }
}
