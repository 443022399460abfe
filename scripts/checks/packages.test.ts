/*
 * Checks undeclaredPackages with one source file at a time against two manifests, covering the
 * forms of import, the packages a host lends, and the greater freedom of tests.
 */
import { expect, it } from 'vitest';
import { type Manifest, undeclaredPackages } from './packages.ts';

/**
 * The first manifest is the project's own. It answers for src/main/a.ts because none stands under
 * src/main.
 */
const manifests = new Map<string, Manifest>([
  ['', { dependencies: { ws: '1' }, devDependencies: { vitest: '1' } }],
  ['packages/core', { dependencies: { yaml: '1', '@noble/hashes': '1' }, peerDependencies: { host: '1' } }],
]);

it.each([
  [
    'packages/core/src/a.ts',
    `import {\n  a,\n} from 'yaml';\nimport { b } from '@noble/hashes/sha2.js';\nimport 'host';`,
    '',
  ],
  ['packages/core/src/a.ts', `import type { W } from 'ws';`, 'packages/core/package.json lacks ws'],
  ['packages/core/src/a.ts', `const later = () => import('ws');`, 'lacks ws'],
  ['packages/core/src/a.ts', `export * from './b.ts';\n// Taken from 'elsewhere'.`, ''],
  ['packages/core/src/a.test.ts', `import { it } from 'vitest';\nimport 'ws';`, ''],
  ['packages/core/src/a.test.ts', `import 'nowhere';`, 'lacks nowhere'],
  ['src/main/a.ts', `import { it } from 'vitest';`, './package.json lacks vitest'],
  ['src/main/a.ts', `import { tx } from '@lumivane/core/i18n';\nimport ws from 'ws';`, ''],
])('%s with %j: %j', (file, text, fault) => {
  const faults = undeclaredPackages(new Map([[file, text]]), manifests);
  // A case without a fault must give no text at all; otherwise the expected words need only occur
  // in the message.
  expect(faults.join()).toEqual(fault && expect.stringContaining(fault));
});
