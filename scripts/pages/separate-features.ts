import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';

const interfaceFolder = fileURLToPath(new URL('../../packages/ui/src/', import.meta.url));

/**
 * Puts what a feature's `register.ts` does into a function, so that one that fails stops no other. All of them still
 * come in one file: a file for each would cost a hundred requests at every start.
 */
export const separateFeatures = (): Plugin => ({
  name: 'separate-features',
  enforce: 'pre',
  transform: {
    filter: { id: /\/packages\/ui\/src\/.+\/register\.ts$/ },
    handler(code, id) {
      const imports = this.parse(code, { lang: 'ts' }).body.filter(({ type }) => type === 'ImportDeclaration');
      let rest = code;
      for (const { start, end } of imports)
        rest = rest.slice(0, start) + code.slice(start, end).replace(/[^\n]/g, ' ') + rest.slice(end);
      const name = relative(interfaceFolder, id).replaceAll('\\', '/').replace('/register.ts', '');
      const lines = [
        `registerFeature(${JSON.stringify(name)}, () => {${rest}`,
        '});',
        ...imports.map(({ start, end }) => code.slice(start, end)),
        `import { registerFeature } from '@lumivane/ui/frame/app';`,
      ];
      return { code: lines.join('\n'), map: null };
    },
  },
});
