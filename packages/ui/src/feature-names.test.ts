/*
 * Requires the keys of featureNames to match the folders holding a register.ts exactly, so
 * leftover names fail too.
 */
import { globSync } from 'node:fs';
import { expect, it } from 'vitest';
import { featureNames } from './feature-names.ts';

it('has a name for every feature', () => {
  const folders = globSync('**/register.ts', { cwd: import.meta.dirname }).map((file) =>
    file.replaceAll('\\', '/').replace('/register.ts', ''),
  );
  expect(Object.keys(featureNames).sort()).toEqual(folders.sort());
});
