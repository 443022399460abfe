import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './steps.mjs';

/** Files by their path from the project's root, with `/` between the names. */
export function filesLike(pattern) {
  const files = globSync(pattern, { cwd: root, exclude: ['**/node_modules', 'tests/output'] });
  return new Map(files.map((file) => [file.replaceAll('\\', '/'), readFileSync(join(root, file), 'utf8')]));
}
